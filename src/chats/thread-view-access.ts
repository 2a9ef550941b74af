import { type AccessWatchOptions, watchTopicAccess } from "../groups/watch-access";
import type { ChatScope } from "../store/chat-address";

/** The saved decision whether the device may show a conversation. */
export interface ThreadAccessGuard {
  denied(owner: string, address: string): Promise<boolean>;
}

export interface ThreadViewAccessOptions extends Omit<AccessWatchOptions, "check" | "revoke"> {
  access: ThreadAccessGuard;
  owner: string;
  scope: ChatScope;
  target: string;
  onExpired: () => void;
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
  ...schedule
}: ThreadViewAccessOptions): AccessWatch {
  if (scope !== "group") return { refresh: async () => undefined, close: () => undefined };
  const address = `/api/thread?${new URLSearchParams({ scope, target })}`;
  return watchTopicAccess({
    ...schedule,
    check: async () => (await access.denied(owner, address)) === false,
    revoke: onExpired,
  });
}
