import { RecentMap } from "./recent-map";
import type { JsonReply } from "./request-json";

/**
 * What the server has last answered to this page, with the tag of each answer. A read that sends the tag along costs a
 * few bytes while nothing has changed, and gives the very same object as before: whoever polls sees by that alone that
 * there is nothing to do.
 */

export interface KnownAnswer {
  tag: string;
  data: unknown;
}

export function createKnownAnswers(most = 30) {
  // a search goes through thousands of conversations: the answers that are polled must not leave for them
  const answers = { thread: new RecentMap<KnownAnswer>(most), other: new RecentMap<KnownAnswer>(most) };
  const answersTo = (path: string) => answers[path.startsWith("thread?") ? "thread" : "other"];
  const keyOf = (account: string | null, path: string) => JSON.stringify([account, path]);

  return {
    find: (account: string | null, path: string): KnownAnswer | undefined => answersTo(path).get(keyOf(account, path)),

    /** The data of a good reply to a read that has sent the tag of `known`. */
    take(account: string | null, path: string, { response, data }: JsonReply, known?: KnownAnswer): unknown {
      const tag = response.headers.get("etag");
      const isSame = known !== undefined && (response.status === 304 || tag === known.tag);
      const answer = isSame ? known : tag !== null && { tag, data };
      if (answer) answersTo(path).set(keyOf(account, path), answer);
      return isSame ? known.data : data;
    },
  };
}
