import { isRecord } from "../kit/records";
import type { AuthCall } from "./auth-request";

/** An account that is signed in on this browser. */
export interface SavedAccount {
  id: string;
  /** The id under which the device stores the account's data. */
  owner: string;
  label: string;
  /** Whether this account is in use. */
  current: boolean;
}

/** An account without a name gets one from its position in the list. */
export function readSavedAccounts(reply: unknown): SavedAccount[] {
  const items = isRecord(reply) && Array.isArray(reply.items) ? reply.items : [];
  return items.flatMap((item: unknown, index) => {
    if (!isRecord(item) || typeof item.id !== "string" || !/^[0-9a-f]{64}$/.test(item.id)) return [];
    const owner = typeof item.owner === "string" ? item.owner : "";
    const label = typeof item.name === "string" && item.name ? item.name : `Аккаунт ${index + 1}`;
    return [{ id: item.id, owner, label, current: item.current === true }];
  });
}

/** Reads the list, which the server also gives when nobody is signed in. */
export const loadSavedAccounts = async (call: AuthCall): Promise<SavedAccount[]> =>
  readSavedAccounts(await call("accounts"));

/** The account that this browser works in; undefined when nobody is signed in. */
export const currentOwner = async (call: AuthCall): Promise<string | undefined> =>
  (await loadSavedAccounts(call)).find(({ current }) => current)?.owner;
