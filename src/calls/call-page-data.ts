import type { Api } from "../shell/app";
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
): Promise<Lists[Source]> {
  const reply = await api(paths[source], undefined, owner);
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

  async function load(source: CallSource): Promise<void> {
    let fresh: Partial<CallPageData>;
    try {
      fresh = { [source]: await readCallSource(api, owner, source) };
    } catch (error) {
      fresh = { errors: { ...data.errors, [source]: error } };
    }
    data = { ...data, ...fresh, settled: { ...data.settled, [source]: true } };
    if (isCurrent()) onData(data, source);
  }

  await Promise.all((Object.keys(paths) as CallSource[]).map(load));
}
