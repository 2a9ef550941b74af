import type { App } from "../shell/app";
import { bindFileDownloads } from "./file-download";
import { bindNativeAttachmentDownloads } from "./message-download-route";

/** The links that save a file, wherever one stands. The Android shell comes first: it has no downloads. */
export function openSection({ notice }: Pick<App, "notice">) {
  bindNativeAttachmentDownloads();
  bindFileDownloads(notice);
  return {};
}
