import { withDeadline } from "../kit/deadline";
import { orElse, unheard } from "../kit/faults";
import { counted, date } from "../kit/formats";
import { statusOf } from "../kit/records";
import { forgetNotifications } from "../push/forget-notifications";
import { forgetTones } from "../sounds/section-sound-places";
import { isUnfinished, liveSessionsPath, readLiveSessions } from "../store/live-sessions";
import * as offlineStore from "../store/offline-store";
import type { AuthCall } from "./auth-request";
import { confirmAccountExit } from "./confirm-account-exit";
import { loadSavedAccounts } from "./saved-accounts";
import { type UnsentKind, unsentKinds } from "./unsent-work";

/**
 * Leaving an account on purpose: afterwards this device has nothing of it, neither its records nor their key, nor what
 * lies beside them. A session
 * that ends by itself only closes them.
 */

export interface AccountExitOptions {
  call: AuthCall;
  store?: Pick<offlineStore.OfflineStore, "offlineOwner" | "loadSnapshot" | "forgetOfflineOwner">;
  kinds?: readonly UnsentKind[];
  sendingMs?: number;
}

/**
 * What the browser itself keeps under his name, whoever has put it there, and the questions that were asked of the fortune
 * box. A phone that shall not ring for him stays silent when he comes back.
 */
function forgetMarks(owner: string): void {
  const isHis = (key: string) => key.includes(owner) && !key.startsWith("quilba-native-push-optout:");
  const isPrivate = (key: string) => isHis(key) || key === "quilba.magic.last.v1";
  for (const key of Object.keys(localStorage).filter(isPrivate)) localStorage.removeItem(key);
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

  /** What the exit would cost. Before, all that still can be sent is sent. */
  async function readLoss(owner: string): Promise<string> {
    // what belongs to another account is closed to everybody
    if ((await store.offlineOwner()) !== owner) return uncounted;
    const works = await Promise.all(kinds.map(async ({ forms, open }) => ({ forms, work: await open() })));
    const count = () => Promise.all(works.map(({ work }) => work.count(owner)));
    if ((await count()).every((number) => number === 0)) return nothing;
    const send = () => Promise.allSettled(works.map(({ work }) => work.send?.(owner)));
    await withDeadline(sendingMs, send, () => new Error("too late")).catch(unheard);
    const left = await count();
    const parts = works.flatMap(({ forms }, index) => (left[index] ? [counted(left[index], forms)] : []));
    return parts.length > 0 ? `Не отправлено и будет потеряно: ${join(parts)}.` : nothing;
  }

  /** With the exit the server ends what the person shares of his place. Until it learns of that, the others see him there. */
  async function readLastPlace(owner: string): Promise<string> {
    const record = await store.loadSnapshot(owner, liveSessionsPath);
    const running = readLiveSessions(record?.value).filter((session) => isUnfinished(session, Date.now()));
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
    async confirm(owner: string, message: string): Promise<boolean> {
      const parts = [readLoss(owner).catch(() => uncounted), readLastPlace(owner).catch(orElse(""))];
      const text = Promise.all(parts).then((sentences) => sentences.join(" ").trim());
      return confirmAccountExit({ message, finding: { waiting: "Проверяем, всё ли отправлено…", text } });
    },

    /** `exit` asks the server. Fails while the account is still signed in here. */
    async leave(owner: string, exit: () => Promise<unknown>): Promise<void> {
      const kept = [store.forgetOfflineOwner, forgetTones, forgetNotifications, forgetMarks];
      const forget = () => Promise.allSettled(kept.map(async (forgetOwn) => forgetOwn(owner)));
      // first: a lost answer or a closed page must leave nothing behind
      await forget();
      try {
        await exit();
      } catch (error) {
        // the answer may have got lost, and the session may have ended before: the list of accounts knows
        if (!(await isSignedIn(owner).catch(orElse(true)))) return;
        const status = statusOf(error);
        throw status >= 400 && status < 500 ? error : new Error(unconfirmed);
      } finally {
        // another window may have read anew meanwhile
        await forget();
      }
    },
  };
}
