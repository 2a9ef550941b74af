import { isRecord } from "../kit/records";
import type { AuthCall } from "./auth-request";

/** An account that is signed in on this browser. */
export interface SavedAccount {
  id: string;
  /** Whose data the device keeps for it. */
  owner: string;
  label: string;
  /** The one in use. */
  current: boolean;
}

/** A nameless account is called by its place in the server's list. */
export function readSavedAccounts(reply: unknown): SavedAccount[] {
  const items = isRecord(reply) && Array.isArray(reply.items) ? reply.items : [];
  return items.flatMap((item: unknown, index) => {
    if (!isRecord(item) || typeof item.id !== "string" || !/^[0-9a-f]{64}$/.test(item.id)) return [];
    const owner = typeof item.owner === "string" ? item.owner : "";
    const label = typeof item.name === "string" && item.name ? item.name : `Аккаунт ${index + 1}`;
    return [{ id: item.id, owner, label, current: item.current === true }];
  });
}

/** The server lists them for everybody, signed in or not. */
export const loadSavedAccounts = async (call: AuthCall): Promise<SavedAccount[]> =>
  readSavedAccounts(await call("accounts"));
