/*
 * Asks the server who is signed in and turns the reply into two flags: whether the target may
 * open, and whether the server itself has confirmed that. isCurrent is asked before and after the
 * request, so an overtaken attempt is refused whatever arrives.
 */
import { orElse } from "../kit/faults";
import { isSavedCopy, networkFirst } from "../kit/fresh-read";
import { isRecord } from "../kit/records";
import { requestJson } from "../kit/request-json";

export interface NotificationRefresh {
  owner: string;
  isCurrent: () => boolean;
  request?: typeof requestJson;
}

const refused = { canOpen: false, serverConfirmed: false };
const unconfirmed = { canOpen: true, serverConfirmed: false };

/**
 * Checks with the server whether the account may still open the target. If there is no quick answer, the device's
 * data decide.
 */
export async function refreshMessageNotification({
  owner,
  isCurrent,
  request = requestJson,
}: NotificationRefresh): Promise<{ canOpen: boolean; serverConfirmed: boolean }> {
  if (!owner || !isCurrent()) return refused;
  const options: RequestInit = {
    credentials: "same-origin",
    cache: "no-store",
    headers: { ...networkFirst, "x-quilba-account": owner },
  };
  const reply = await request("/api/me", options, { timeoutMs: 1500 }).catch(orElse(null));
  if (!isCurrent()) return refused;
  if (!reply) return unconfirmed;
  const { response, data } = reply;
  if (response.ok) {
    // A successful reply can still refuse: with the owner boris, an id of anna gives canOpen
    // false.
    const isOwn = isRecord(data) && data.id === owner;
    return isOwn ? { canOpen: true, serverConfirmed: !isSavedCopy(response) } : refused;
  }
  // These three statuses refuse the account, while a 500 says nothing about it.
  return [401, 403, 409].includes(response.status) ? refused : unconfirmed;
}
