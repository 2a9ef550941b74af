import { type AccessWatchOptions, watchTopicAccess } from "../groups/watch-access";
import { orElse } from "../kit/faults";
import { isSavedCopy, networkFirst } from "../kit/fresh-read";
import { requestJson } from "../kit/request-json";
import type { ChatScope } from "../model/chat-address";
import { offlineEpoch } from "../store/offline-store";
import type { ThreadOfflineAccess } from "../worker/thread-offline-access";

/** The saved decision whether the device may show a conversation. */
export type ThreadAccessGuard = Pick<ThreadOfflineAccess, "denied" | "unlock">;

export interface ThreadViewAccessOptions extends Omit<AccessWatchOptions, "check" | "revoke"> {
  access: ThreadAccessGuard;
  owner: string;
  scope: ChatScope;
  target: string;
  onExpired: () => void;
  askServer?: typeof readAccess;
}

/** Asks the server itself whether the user has access; null when it refuses or can't be reached. */
async function readAccess(owner: string, address: string): Promise<Headers | null> {
  const headers = { ...networkFirst, "x-quilba-account": owner };
  const reply = await requestJson(`${address}&window=1`, { headers }, { timeoutMs: 8000 }).catch(orElse(null));
  return reply?.response.ok && !isSavedCopy(reply.response) ? reply.response.headers : null;
}

export interface AccessWatch {
  refresh(): Promise<void>;
  close(): void;
}

/** Watches over an open group conversation: its access can end without any request, also offline. */
export function watchThreadViewAccess({
  access,
  owner,
  scope,
  target,
  onExpired,
  askServer = readAccess,
  ...schedule
}: ThreadViewAccessOptions): AccessWatch {
  if (scope !== "group") return { refresh: async () => undefined, close: () => undefined };
  const address = `/api/thread?${new URLSearchParams({ scope, target })}`;
  return watchTopicAccess({
    ...schedule,
    async check() {
      if (!(await access.denied(owner, address))) return true;
      return access.unlock(owner, address, await offlineEpoch(), () => askServer(owner, address));
    },
    revoke: onExpired,
  });
}
