import { differenceStatus } from "../kit/answer-difference";
import { type Chain, createChain } from "../kit/chain";
import { RecentMap } from "../kit/recent-map";
import { versionOf } from "../store/grown-copies";
import type { GrowingCopy } from "../store/offline-store";
import { offlineMediaPath } from "./offline-policy";
import type { SavedRead } from "./saved-read";

/** Whether an answer was saved. A copy that can grow takes the difference to the next answer. */
export type Saving = boolean | GrowingCopy;

interface SeenAnswer {
  /** Two windows may ask at the same moment: each answer is saved after the one before. */
  inTurn: Chain;
  tag?: string | null;
  /** Whether the saved copy is this very answer. */
  saving: Saving;
  /** Whether the answer couldn't be saved, for example on a full device: the copy is then older than what pages show. */
  isLost?: boolean;
}

/**
 * The tag of the saved copy; null when that is not known. Whoever has read the copy says in which version: a window
 * without a worker may have replaced it.
 */
function tagOf({ saving, tag = null }: SeenAnswer, version?: string): string | null {
  const isOther = version && typeof saving === "object" && version !== versionOf(saving, saving.additions);
  return saving && !isOther ? tag : null;
}

/** Whether the device has seen the answer that the page has. */
const isSeen = ({ tag }: SeenAnswer, { request }: SavedRead): boolean => tag === request.headers.get("if-none-match");

/** The copy to which a difference can be added; null unless it is the very answer that the page has. */
const growingIn = (answer: SeenAnswer, read: SavedRead): GrowingCopy | null =>
  typeof answer.saving === "object" && isSeen(answer, read) ? answer.saving : null;

/**
 * Remembers for each read the tag of the server's last answer. A page asks "anything new since that answer?"; the
 * question may leave only when the device has seen that answer, too: else the saved copy would stay behind the page.
 */
export function createAnswerTags() {
  const answers = new RecentMap<SeenAnswer>(500);
  const keyOf = ({ owner, epoch, key }: SavedRead) => JSON.stringify([owner, epoch, key]);
  const find = (read: SavedRead): SeenAnswer => answers.get(keyOf(read)) ?? { inTurn: createChain(), saving: false };

  return {
    ofCopy: (read: SavedRead, version?: string): string | null => tagOf(find(read), version),
    hasSeen: (read: SavedRead): boolean => isSeen(find(read), read),
    /** Whether the copy is older than an answer that a page has. */
    isBehind: (read: SavedRead): boolean => find(read).isLost === true,
    /** Whether the copy takes a difference to the answer that the page has. */
    canGrow: (read: SavedRead): boolean => growingIn(find(read), read) !== null,

    /** To be called when something was taken out of saved copies. */
    forgetAll: (): void => answers.clear(),

    /**
     * Calls `save`, which answers whether it has stored the reply, unless the saved copy is this answer already. It gets
     * the copy that takes a difference; when another answer was faster, there is none, and nothing is saved.
     */
    async keep(
      read: SavedRead,
      { status, headers }: Response,
      save: (growing: GrowingCopy | null) => Promise<Saving>,
    ): Promise<void> {
      if (offlineMediaPath(read.url.pathname)) return void (await save(null));
      const tag = headers.get("etag");
      // the preparation for offline use wants its copy written in any case
      const isPrepared = read.request.headers.has("x-quilba-connectivity-probe");
      const answer = find(read);
      answers.set(keyOf(read), answer);
      await answer.inTurn(async () => {
        if (status === 304 || (tag !== null && tag === tagOf(answer) && !isPrepared)) return;
        const growing = growingIn(answer, read);
        if (status === differenceStatus && !growing) return;
        Object.assign(answer, { tag, saving: false, isLost: true } satisfies Partial<SeenAnswer>);
        answer.saving = await save(growing);
        answer.isLost = false;
      });
    },
  };
}
