import { RecentMap } from "../kit/recent-map";
import type { GrowingCopy } from "../store/offline-store";
import { offlineMediaPath } from "./offline-policy";
import type { SavedRead } from "./saved-read";

/** Whether an answer was saved. A copy that can grow takes the difference to the next answer. */
export type Saving = boolean | GrowingCopy;

interface SeenAnswer {
  tag: string | null;
  /** Whether the saved copy is this very answer. */
  saving: Saving;
}

/**
 * Remembers for each read the tag of the server's last answer. A page asks "anything new since that answer?"; the
 * question may leave only when the device has seen that answer, too: else the saved copy would stay behind the page.
 */
export function createAnswerTags() {
  const answers = new RecentMap<SeenAnswer>(500);
  const keyOf = ({ owner, epoch, key }: SavedRead) => JSON.stringify([owner, epoch, key]);

  /** The tag of the answer that the saved copy is; null when that is not known. */
  function ofCopy(read: SavedRead): string | null {
    const answer = answers.get(keyOf(read));
    return answer?.saving ? answer.tag : null;
  }

  return {
    ofCopy,

    /** The copy to which a difference can be added; null unless it is the very answer that the page has. */
    growingCopy(read: SavedRead): GrowingCopy | null {
      const { saving = false, tag } = answers.get(keyOf(read)) ?? {};
      return typeof saving === "object" && tag === read.request.headers.get("if-none-match") ? saving : null;
    },

    /** To be called when something was taken out of saved copies. */
    forgetAll: (): void => answers.clear(),

    /** Whether the device has seen the answer that the page has. */
    hasSeen: (read: SavedRead): boolean => answers.get(keyOf(read))?.tag === read.request.headers.get("if-none-match"),

    /** Calls `save`, which answers whether it has stored the reply, unless the saved copy is this answer already. */
    async keep(read: SavedRead, { status, headers }: Response, save: () => Promise<Saving>): Promise<void> {
      const tag = headers.get("etag");
      // the preparation for offline use wants its copy written in any case
      const isPrepared = read.request.headers.has("x-quilba-connectivity-probe");
      if (status === 304 || (tag !== null && tag === ofCopy(read) && !isPrepared)) return;
      const answer: SeenAnswer = { tag, saving: false };
      if (!offlineMediaPath(read.url.pathname)) answers.set(keyOf(read), answer);
      answer.saving = await save();
    },
  };
}
