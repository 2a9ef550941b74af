import type { Api, ApiCallOptions } from "../app/app";
import { orElse } from "../kit/faults";
import type { CalledEntry, CalledMatch, PublicPerson } from "./call-contacts";
import type { CallMode } from "./call-records";

export interface CallHistoryItem {
  peer: string;
  name: string;
  mode: CallMode;
  status: string;
  /** ms */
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
  const list = source === "history" ? (reply as { items?: unknown } | null)?.items : reply;
  if (!Array.isArray(list)) throw new Error("Не удалось прочитать список");
  return list as Lists[Source];
}

export interface CallPageDataOptions {
  api: Api;
  owner: string;
  isCurrent: () => boolean;
  /** After each of the reads, with all that is there by then. */
  onData: (data: CallPageData, source: CallSource) => void;
}

/** What the page of calls shows. One list that doesn't come keeps back none of the others. */
export async function loadCallPageData({ api, owner, isCurrent, onData }: CallPageDataOptions): Promise<void> {
  const settled = { history: false, people: false, book: false, matches: false };
  let data: CallPageData = { history: [], people: [], book: [], matches: [], settled, errors: {} };

  function show(source: CallSource, fresh: Partial<CallPageData>): void {
    data = { ...data, ...fresh, settled: { ...data.settled, [source]: true } };
    if (isCurrent()) onData(data, source);
  }

  async function load(source: CallSource): Promise<void> {
    let isCopy = false;
    const onCopy = () => {
      isCopy = true;
    };
    try {
      show(source, { [source]: await readCallSource(api, owner, source, { onCopy }) });
    } catch (error) {
      show(source, { errors: { ...data.errors, [source]: error } });
    }
    if (isCopy) void replaceCopy(source);
  }

  /** On a slow line the device answers first; the server may know more by now. */
  async function replaceCopy(source: CallSource): Promise<void> {
    const list = await readCallSource(api, owner, source, { serverFirst: true }).catch(orElse(null));
    if (list) show(source, { [source]: list });
  }

  await Promise.all((Object.keys(paths) as CallSource[]).map(load));
}
