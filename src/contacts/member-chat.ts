import { isRecord } from "../kit/records";
import { createScreenResume } from "../kit/screen-resume";
import type { PageAccount } from "./contact-account";

/** Opens the conversation with a member: the app page goes on with the chat that was open last. */
export async function openMemberChat({ owner, api }: Pick<PageAccount, "owner" | "api">, peer: string): Promise<void> {
  const chat = await api("chats", { peer });
  if (!isRecord(chat) || typeof chat.id !== "string") throw new Error("Не удалось открыть чат");
  const screen = { route: "chats", chat: chat.id };
  createScreenResume({ getOwner: () => owner, getScreen: () => screen, routes: new Set(["chats"]) }).save();
  location.assign("/app");
}
