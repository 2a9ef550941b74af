import { RecentMap } from "../kit/recent-map";
import { offlineMediaPath } from "./offline-policy";
import type { SavedRead } from "./saved-read";

interface SeenAnswer {
  tag: string | null;
  /** The saved copy is this very answer. */
  isKept: boolean;
}

/**
 * Knows by its tag which answer of the server went last to the device, for each read. A page asks "anything new since
 * that answer?"; the question leaves only when the device has seen that answer too: else its copy would stay behind.
 */
export function createAnswerTags() {
  const answers = new RecentMap<SeenAnswer>(500);
  const keyOf = ({ owner, epoch, key }: SavedRead) => JSON.stringify([owner, epoch, key]);

  /** The tag of the answer that the saved copy is; null when that is not known. */
  function ofCopy(read: SavedRead): string | null {
    const answer = answers.get(keyOf(read));
    return answer?.isKept ? answer.tag : null;
  }

  return {
    ofCopy,

    /** The device has seen the answer that the page has. */
    hasSeen: (read: SavedRead): boolean => answers.get(keyOf(read))?.tag === read.request.headers.get("if-none-match"),

    /** Lets the copy follow the server's reply, unless it is that answer already. `save` says whether it was stored. */
    async keep(read: SavedRead, { status, headers }: Response, save: () => Promise<boolean>): Promise<void> {
      const tag = headers.get("etag");
      // whoever prepares the device looks for the copy itself
      const isPrepared = read.request.headers.has("x-quilba-connectivity-probe");
      if (status === 304 || (tag !== null && tag === ofCopy(read) && !isPrepared)) return;
      const answer: SeenAnswer = { tag, isKept: false };
      if (!offlineMediaPath(read.url.pathname)) answers.set(keyOf(read), answer);
      answer.isKept = await save();
    },
  };
}
