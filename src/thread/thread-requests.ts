import type { Api } from "../app/app";
import type { OpenThread } from "../chats/open-thread";
import { isRecord } from "../kit/records";
import { isThreadPage, type ThreadPage } from "../model/chat-records";
import type { ThreadPageRequest } from "./reading-position";
import { historyOf, isSearch } from "./shown-history";
import { settleChanges } from "./thread-changes";

/** Reads a conversation from the server, by place or by search. */

const isMessage = (row: unknown): boolean => isRecord(row) && typeof row.id === "string";

function readThreadPage(value: unknown): ThreadPage {
  if (!isThreadPage(value)) throw new Error("Не удалось загрузить данные");
  if (!value.messages.every(isMessage)) value.messages = value.messages.filter(isMessage);
  return value;
}

async function readPage(api: Api, thread: OpenThread, fields: Record<string, string>): Promise<ThreadPage> {
  const { owner, address } = thread;
  const history = historyOf(thread);
  const confirmed = history.changes.filter((change) => change.isConfirmed);
  const path = `thread?${new URLSearchParams({ ...address, ...fields })}`;
  // copies come second when they may lack messages that are on the screen: in a search, or on a device without room
  const serverFirst = isSearch(history.wish) || history.isAhead;
  const page = readThreadPage(await api(path, undefined, owner, { serverFirst }));
  settleChanges(history, confirmed, page);
  return page;
}

/** Reads a page around a place. */
export const readWindow = (api: Api, thread: OpenThread, { mode, value }: ThreadPageRequest): Promise<ThreadPage> =>
  readPage(api, thread, mode === "latest" ? { window: "1" } : { window: "1", [mode]: value });

/** Reads the newest messages that contain the text, or those before a cursor. */
export const readPlain = (api: Api, thread: OpenThread, q: string, before?: string): Promise<ThreadPage> =>
  readPage(api, thread, before === undefined ? { q } : { q, before });
