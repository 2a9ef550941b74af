/*
 * Loads four lists for one owner side by side and hands the caller a growing snapshot after each
 * answer or failure. A first answer that was a copy is published at once, and a second read with
 * `serverFirst` may replace it later. The reads share one `data` value, which is replaced and not
 * changed in place, so a snapshot handed out earlier stays as it was.
 */
import type { Api, ApiCallOptions } from "../app/app";
import { orElse } from "../kit/faults";
import type { CallMode } from "../model/call-records";
import type { PublicPerson } from "../model/person";
import type { CalledEntry, CalledMatch } from "./call-contacts";

export interface CallHistoryItem {
  peer: string;
  name: string;
  mode: CallMode;
  status: string;
  /** When the call began, in ms. */
  created: number;
}

interface Lists {
  history: CallHistoryItem[];
  people: PublicPerson[];
  book: CalledEntry[];
  matches: CalledMatch[];
}

export type CallSource = keyof Lists;

export interface CallPageData extends Lists {
  /**
   * True once a list has arrived or failed; an empty list with false here is still loading.
   */
  settled: Record<CallSource, boolean>;
  errors: Partial<Record<CallSource, unknown>>;
}

const paths: Record<CallSource, string> = {
  history: "calls/history",
  people: "people",
  book: "address-book",
  matches: "address-book/members",
};

export async function readCallSource<Source extends CallSource>(
  api: Api,
  owner: string,
  source: Source,
  options?: ApiCallOptions,
): Promise<Lists[Source]> {
  const reply = await api(paths[source], undefined, owner, options);
  // The history comes wrapped in `items`, the other lists bare. A null reply ends in the error
  // below, not in an empty list.
  const list = source === "history" ? (reply as { items?: unknown } | null)?.items : reply;
  if (!Array.isArray(list)) throw new Error("Не удалось прочитать список");
  return list as Lists[Source];
}

export interface CallPageDataOptions {
  api: Api;
  owner: string;
  isCurrent: () => boolean;
  /** Called after each list that arrives, with everything known by then. */
  onData: (data: CallPageData, source: CallSource) => void;
}

/** Reads the lists that the page of calls shows. A list that fails doesn't hold up the others. */
export async function loadCallPageData({ api, owner, isCurrent, onData }: CallPageDataOptions): Promise<void> {
  const settled = { history: false, people: false, book: false, matches: false };
  let data: CallPageData = { history: [], people: [], book: [], matches: [], settled, errors: {} };

  function publish(source: CallSource, fresh: Partial<CallPageData>): void {
    // `data` is read and written without an await between, so lists that arrive together don't
    // undo each other.
    data = { ...data, ...fresh, settled: { ...data.settled, [source]: true } };
    if (isCurrent()) onData(data, source);
  }

  async function loadList(source: CallSource): Promise<void> {
    let isCopy = false;
    const onCopy = () => {
      isCopy = true;
    };
    try {
      publish(source, { [source]: await readCallSource(api, owner, source, { onCopy }) });
    } catch (error) {
      // `publish` replaces `errors` as a whole, so the failures of other lists are carried over
      // here.
      publish(source, { errors: { ...data.errors, [source]: error } });
    }
    if (isCopy) void replaceCopy(source);
  }

  /** On a slow line the first answer is the device's copy, so the server is asked once more. */
  async function replaceCopy(source: CallSource): Promise<void> {
    const list = await readCallSource(api, owner, source, { serverFirst: true }).catch(orElse(null));
    // An empty array is truthy, so a server list without entries does replace the copy.
    if (list) publish(source, { [source]: list });
  }

  await Promise.all((Object.keys(paths) as CallSource[]).map(loadList));
}
