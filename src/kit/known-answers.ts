import { applyDifference, differenceStatus } from "./answer-difference";
import { RecentMap } from "./recent-map";
import type { JsonReply } from "./request-json";

/**
 * Remembers the server's last answers with their tags. While nothing has changed, a request with the tag costs few
 * bytes and returns the same object as before. So code that polls sees at once that nothing is new. When a row is new,
 * the others are the same objects as before.
 */

export interface KnownAnswer {
  tag: string;
  data: unknown;
}

export function createKnownAnswers(most = 30) {
  // separate maps: a search reads thousands of conversations, and must not push out the answers that are polled
  const answers = { thread: new RecentMap<KnownAnswer>(most), other: new RecentMap<KnownAnswer>(most) };
  const answersTo = (path: string) => answers[path.startsWith("thread?") ? "thread" : "other"];
  const keyOf = (account: string | null, path: string) => JSON.stringify([account, path]);

  return {
    find: (account: string | null, path: string): KnownAnswer | undefined => answersTo(path).get(keyOf(account, path)),

    /** The data of a successful reply; those of `known` when the server says that nothing has changed. */
    take(account: string | null, path: string, { response, data: sent }: JsonReply, known?: KnownAnswer): unknown {
      const tag = response.headers.get("etag");
      const data = response.status === differenceStatus ? applyDifference(known?.data, sent) : sent;
      const isSame = known !== undefined && (response.status === 304 || tag === known.tag);
      const answer = isSame ? known : tag !== null && { tag, data };
      if (answer) answersTo(path).set(keyOf(account, path), answer);
      return isSame ? known.data : data;
    },
  };
}
