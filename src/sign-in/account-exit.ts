import { withDeadline } from "../kit/deadline";
import { orElse, unheard } from "../kit/faults";
import { counted, date } from "../kit/formats";
import { statusOf } from "../kit/records";
import { serverNow } from "../kit/server-time";
import { forgetNotifications } from "../push/forget-notifications";
import { forgetTones } from "../sounds/section-sound-places";
import { isUnfinished, liveSessionsPath, readLiveSessions } from "../store/live-sessions";
import * as offlineStore from "../store/offline-store";
import type { AuthCall } from "./auth-request";
import { confirmAccountExit } from "./confirm-account-exit";
import { loadSavedAccounts } from "./saved-accounts";
import { type UnsentKind, unsentKinds } from "./unsent-work";

/**
 * Signs an account out at the user's wish. Afterwards the device keeps nothing of it: no records, no key, and no
 * other data. When a session ends by itself, the data are only locked.
 */

export interface AccountExitOptions {
  call: AuthCall;
  store?: Pick<offlineStore.OfflineStore, "offlineOwner" | "loadSnapshot" | "forgetOfflineOwner">;
  kinds?: readonly UnsentKind[];
  sendingMs?: number;
}

/**
 * Removes what localStorage has under the account's id, and the last question to the fortune box. The choice to get
 * no calls on this phone stays, for a later sign-in. Returns a function that puts everything back.
 */
function forgetMarks(owner: string): () => void {
  const isHis = (key: string) => key.includes(owner) && !key.startsWith("quilba-native-push-optout:");
  const isPrivate = (key: string) => isHis(key) || key === "quilba.magic.last.v1";
  const marks = Object.entries(localStorage).filter(([key]) => isPrivate(key));
  for (const [key] of marks) localStorage.removeItem(key);
  return () => {
    for (const [key, value] of marks) localStorage.setItem(key, value);
  };
}

const unconfirmed = "Выход не подтверждён. Проверьте соединение и повторите.";
const nothing = "Всё отправлено.";
const join = (parts: string[]) => new Intl.ListFormat("ru-RU").format(parts);

export function createAccountExit({
  call,
  store = offlineStore,
  kinds = unsentKinds,
  sendingMs = 10_000,
}: AccountExitOptions) {
  const uncounted = `Неотправленные ${join(kinds.map(({ plural }) => plural))} тоже будут удалены.`;

  /** Describes what the exit would destroy, after sending everything that can still be sent. */
  async function readLoss(owner: string): Promise<string> {
    // the device store is in use by another account, so nothing can be counted
    if ((await store.offlineOwner()) !== owner) return uncounted;
    const works = await Promise.all(kinds.map(async ({ forms, open }) => ({ forms, work: await open() })));
    const count = () => Promise.all(works.map(({ work }) => work.count(owner)));
    if ((await count()).every((number) => number === 0)) return nothing;
    const sendAll = () => Promise.allSettled(works.map(({ work }) => work.send?.(owner)));
    await withDeadline(sendingMs, sendAll, () => new Error("too late")).catch(unheard);
    const left = await count();
    const parts = works.flatMap(({ forms }, index) => (left[index] ? [counted(left[index], forms)] : []));
    return parts.length > 0 ? `Не отправлено и будет потеряно: ${join(parts)}.` : nothing;
  }

  /**
   * Warns when a shared live position would stay visible. The server ends it with the exit, but it can't do that
   * while it is unreachable.
   */
  async function readLastPlace(owner: string): Promise<string> {
    const record = await store.loadSnapshot(owner, liveSessionsPath);
    const running = readLiveSessions(record?.value).filter((session) => isUnfinished(session, serverNow()));
    if (running.length === 0) return "";
    const isReached = await loadSavedAccounts(call).then(
      () => true,
      (error: unknown) => statusOf(error) > 0,
    );
    const end = date(Math.max(...running.map(({ endsAt }) => endsAt)));
    return isReached ? "" : `Сервер недоступен: ваша последняя геопозиция останется видна участникам до ${end}.`;
  }

  async function isSignedIn(owner: string): Promise<boolean> {
    return (await loadSavedAccounts(call)).some((account) => account.owner === owner);
  }

  return {
    async confirm(owner: string, message: string, about?: string): Promise<boolean> {
      const parts = [readLoss(owner).catch(() => uncounted), readLastPlace(owner).catch(orElse(""))];
      const text = Promise.all(parts).then((sentences) => sentences.join(" ").trim());
      return confirmAccountExit({ message, about, finding: { waiting: "Проверяем, всё ли отправлено…", text } });
    },

    /** `exit` sends the request to the server. This fails unless the account is signed out afterwards. */
    async leave(owner: string, exit: () => Promise<unknown>): Promise<void> {
      const forget = (kept: ((owner: string) => unknown)[]) =>
        Promise.allSettled(kept.map(async (forgetOwn) => forgetOwn(owner)));
      let putMarksBack = (): void => undefined;
      const takeMarks = (): void => {
        putMarksBack = forgetMarks(owner);
      };
      const traces = [forgetNotifications, takeMarks];
      // these go first, so that a page that is closed meanwhile leaves none
      await forget(traces);
      try {
        await exit();
      } catch (error) {
        // only the answer may have been lost, or the session had ended before: the list of accounts shows it
        if (await isSignedIn(owner).catch(orElse(true))) {
          // among them is the choice of those who see new statuses
          putMarksBack();
          const status = statusOf(error);
          throw status >= 400 && status < 500 ? error : new Error(unconfirmed);
        }
      }
      // whoever stays signed in keeps unsent messages, so they go last. Without this page the worker deletes them
      await forget([store.forgetOfflineOwner, forgetTones, ...traces]);
    },
  };
}
