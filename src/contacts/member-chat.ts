import { isRecord } from "../kit/records";
import { createScreenResume } from "../kit/screen-resume";
import type { PageAccount } from "./contact-account";

/** The id of the conversation with a member, which begins here if there was none. */
export async function findMemberChat({ api }: Pick<PageAccount, "api">, peer: string): Promise<string> {
  const chat = await api("chats", { peer });
  if (!isRecord(chat) || typeof chat.id !== "string") throw new Error("Не удалось открыть чат");
  return chat.id;
}

/** Opens the conversation with a member: the app page goes on with the chat that was open last. */
export async function openMemberChat(account: Pick<PageAccount, "owner" | "api">, peer: string): Promise<void> {
  const screen = { route: "chats", chat: await findMemberChat(account, peer) };
  createScreenResume({ getOwner: () => account.owner, getScreen: () => screen, routes: new Set(["chats"]) }).save();
  location.assign("/app");
}
