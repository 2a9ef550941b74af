import { orElse, reportFault, unheard } from "../kit/faults";
import { isOutOfRoom } from "../kit/records";
import { unconfirmedAccess } from "../kit/request-json";
import { isCurrentIdentity } from "../store/device-record";
import type { OfflineStore } from "../store/offline-store";
import { type CrmAccessCapture, createCrmOfflineAccess } from "./crm-offline-access";
import { offlineError } from "./offline-policy";
import { isGranted, refuse, type SavedRead } from "./saved-read";
import { createThreadOfflineAccess, type ThreadAccessCapture } from "./thread-offline-access";

/** What the device believed about access to its saved copies when a read began. */
export interface AccessCapture {
  thread: ThreadAccessCapture | null;
  crm: CrmAccessCapture | null;
  /** For the list of the user's organisations: those whose CRM the device shows. */
  openCrm: CrmAccessCapture[];
}

type AccessStore = Pick<
  OfflineStore,
  "offlineEpoch" | "offlineIdentity" | "loadSnapshot" | "listSnapshots" | "updateSnapshot" | "suspendSnapshots"
>;

const brokenText = "Проверка доступа недоступна. Обновите приложение.";

/** Stores the server's decisions about access, and checks them before a saved copy is shown. */
export function createSavedAccess(store: AccessStore) {
  const threads = createThreadOfflineAccess(store);
  const crm = createCrmOfflineAccess(store);
  /** True when a decision could not be saved. From then on no copy is shown that such a decision could close. */
  let isBroken = false;

  /** Answers true when the server has allowed the read, but a newer decision has closed the conversation. */
  async function decideThread({ owner, url, epoch }: SavedRead, captured: AccessCapture, response: Response) {
    if (response.status === 403) await threads.reject(owner, url, epoch);
    if (!isGranted(response) || url.pathname !== "/api/thread" || !captured.thread) return false;
    await threads.confirm(owner, captured.thread, epoch, response.headers);
    return threads.denied(owner, url);
  }

  return {
    /** To be called before the request leaves. Answers the refusal when the device can't tell who may read. */
    async capture({ owner, url }: SavedRead): Promise<AccessCapture | Response> {
      if (isBroken) return offlineError(brokenText);
      try {
        return {
          thread: await threads.capture(owner, url),
          crm: await crm.capture(owner, url),
          openCrm: await crm.captureOpen(owner, url),
        };
      } catch (error) {
        reportFault(error);
        return offlineError("Не удалось проверить доступ к переписке.");
      }
    },

    /**
     * Stores what the server's reply says about access. Answers a refusal when the page must get it instead of the
     * reply.
     */
    async settle(
      read: SavedRead,
      captured: AccessCapture,
      response: Response,
      data?: unknown,
    ): Promise<Response | null> {
      const { owner, url, epoch } = read;
      try {
        if (await decideThread(read, captured, response))
          return refuse(403, "Доступ к переписке закрыт более новым решением сервера.");
      } catch (error) {
        reportFault(error);
        // a full device needn't know that the server allows the read: its previous decision stays in force
        if (isGranted(response) && isOutOfRoom(error)) return null;
        // the decision was made for an account that has left meanwhile: nothing is wrong with the store
        if (!(await isCurrentIdentity(store, read).catch(orElse(true)))) return null;
        isBroken = true;
        await store.suspendSnapshots(epoch).catch(unheard);
        return offlineError("Не удалось сохранить решение о доступе. Обновите приложение.");
      }
      if (response.status === 403 && captured.crm) await crm.reject(owner, url, epoch);
      if (isGranted(response)) await crm.confirm(owner, captured.crm, epoch);
      if (Array.isArray(data)) await crm.closeOthers(owner, captured.openCrm, data, epoch);
      return null;
    },

    /** The refusal to give instead of a saved copy; null when the copy may be shown. */
    async refusal({ owner, url }: SavedRead): Promise<Response | null> {
      if (isBroken) return offlineError(brokenText);
      try {
        if (await threads.denied(owner, url))
          return refuse(403, "Доступ к переписке закрыт. Подключитесь для проверки прав.", unconfirmedAccess);
      } catch (error) {
        reportFault(error);
        return offlineError("Не удалось проверить доступ к сохранённой переписке.");
      }
      if (await crm.denied(owner, url))
        return refuse(403, "Доступ к CRM организации закрыт. Подключитесь для проверки прав.");
      return null;
    },
  };
}

export type SavedAccess = ReturnType<typeof createSavedAccess>;
