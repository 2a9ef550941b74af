import type { PageAccount } from "../frame/page-account";
import { orElse } from "../kit/faults";
import { isRecord, statusOf } from "../kit/records";
import { failureText, readFailed } from "../kit/request-json";
import { createScreenResume } from "../kit/screen-resume";

/** Who asks: by default the signed-in account. */
type Asking = Pick<PageAccount, "api"> & Partial<Pick<PageAccount, "owner">>;

async function findKnownChat({ api, owner }: Asking, peer: string): Promise<string | undefined> {
  const rows = await api("inbox", undefined, owner).catch(orElse([]));
  const isMeant = (row: Record<string, unknown>) => row.scope === "chat" && row.peer === peer;
  const chat = Array.isArray(rows) ? rows.filter(isRecord).find(isMeant) : undefined;
  return typeof chat?.id === "string" ? chat.id : undefined;
}

/** What a conversation is about: words for its row in the chat list, or a listing. */
export interface ChatSubject {
  context?: string;
  listing?: string | null;
}

/** Returns the id of the conversation with a member, and starts one if there is none. */
export async function findMemberChat(account: Asking, peer: string, about?: ChatSubject): Promise<string> {
  try {
    // whoever goes elsewhere meanwhile loses nothing
    const chat = await account.api("chats", { peer, ...about }, account.owner, { outlivesPage: true });
    if (isRecord(chat) && typeof chat.id === "string") return chat.id;
  } catch (error) {
    const status = statusOf(error);
    if (status >= 400 && status < 500) throw error;
    // without a network, an existing conversation can still be opened
    const known = await findKnownChat(account, peer);
    if (known) return known;
    throw new Error(failureText(error, readFailed));
  }
  throw new Error("Не удалось открыть чат");
}

/** Opens the conversation with a member. The app page opens the chat that is stored as the last one. */
export async function openMemberChat(
  account: Pick<PageAccount, "owner" | "api">,
  peer: string,
  context?: string,
): Promise<void> {
  const screen = { route: "chats", chat: await findMemberChat(account, peer, { context }) };
  createScreenResume({ getOwner: () => account.owner, getScreen: () => screen, routes: new Set(["chats"]) }).save();
  location.assign("/app");
}
