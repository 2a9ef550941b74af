import { reportFault } from "../kit/faults";
import { isRecord } from "../kit/records";
import { readFailed } from "../kit/request-json";

/**
 * The links that save the file of a message. Each is followed in a frame of its own: instead of a file there may come a
 * refusal, which would take the place of the whole app.
 */

/** Longer than any line needs to begin a file. From then on the browser loads it without the frame. */
const frameMs = 600_000;

function refusalIn({ contentDocument }: HTMLIFrameElement): string {
  try {
    const text = contentDocument?.querySelector("pre")?.textContent ?? contentDocument?.body.textContent;
    const reply: unknown = JSON.parse(text ?? "");
    if (isRecord(reply) && typeof reply.error === "string" && reply.error) return reply.error;
  } catch (error) {
    reportFault(error);
    // a page of the browser itself, or of a proxy
  }
  return readFailed;
}

function download(address: string, notice: (text: string) => void): void {
  const frame = document.createElement("iframe");
  frame.hidden = true;
  frame.src = address;
  const timer = setTimeout(() => frame.remove(), frameMs);
  // a file is no page: only a refusal is
  frame.onload = () => {
    if (frame.contentWindow?.location.href === "about:blank") return;
    clearTimeout(timer);
    notice(refusalIn(frame));
    frame.remove();
  };
  document.body.append(frame);
}

/** What somebody else has done with the press, or the browser does with a held key, stays as it is. */
export function bindFileDownloads(notice: (text: string) => void): void {
  document.addEventListener("click", (event) => {
    const link =
      event.target instanceof Element && event.target.closest<HTMLAnchorElement>('a[href^="/api/chat-file?"]');
    const isPlain = event.button === 0 && !event.ctrlKey && !event.metaKey && !event.shiftKey && !event.altKey;
    if (!link || event.defaultPrevented || !isPlain) return;
    event.preventDefault();
    download(link.href, notice);
  });
}
