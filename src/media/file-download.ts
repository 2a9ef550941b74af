import { reportFault } from "../kit/faults";
import type { Lifetime } from "../kit/lifetime";
import { isRecord } from "../kit/records";
import { readFailed } from "../kit/request-json";
import { bindNativeAttachmentDownloads } from "./message-download-route";

/**
 * Saves files of messages. Each download runs in a frame of its own, because a refusal from the server would
 * otherwise replace the whole app.
 */

/** After this time the frame is removed. The download has begun by then, and goes on without it. */
const frameMs = 600_000;

function refusalIn({ contentDocument }: HTMLIFrameElement): string {
  try {
    const text = contentDocument?.querySelector("pre")?.textContent ?? contentDocument?.body.textContent;
    const reply: unknown = JSON.parse(text ?? "");
    if (isRecord(reply) && typeof reply.error === "string" && reply.error) return reply.error;
  } catch (error) {
    reportFault(error);
    // the frame shows a page of the browser or of a proxy, which can't be read
  }
  return readFailed;
}

function download(address: string, notice: (text: string) => void): void {
  const frame = document.createElement("iframe");
  frame.hidden = true;
  frame.src = address;
  const timer = setTimeout(() => frame.remove(), frameMs);
  // a download loads no page into the frame, so a loaded page is a refusal
  frame.onload = () => {
    if (frame.contentWindow?.location.href === "about:blank") return;
    clearTimeout(timer);
    notice(refusalIn(frame));
    frame.remove();
  };
  document.body.append(frame);
}

/**
 * Makes the links that save files work, as long as `life` lasts: whoever shows such links calls it first. In the Android
 * shell they lead to the file viewer. A click with a modifier key is left to the browser.
 */
export function bindFileDownloads(life: Lifetime, notice: (text: string) => void): void {
  life.own(bindNativeAttachmentDownloads());
  life.listen(document, "click", (event) => {
    const link =
      event.target instanceof Element && event.target.closest<HTMLAnchorElement>('a[href^="/api/chat-file?"]');
    const isPlain = event.button === 0 && !event.ctrlKey && !event.metaKey && !event.shiftKey && !event.altKey;
    if (!link || event.defaultPrevented || !isPlain) return;
    event.preventDefault();
    download(link.href, notice);
  });
}
