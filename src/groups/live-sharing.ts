import type { App } from "../app/app";
import { sendingFailure } from "../forms/form-draft";
import type { Panel } from "../forms/panel";
import { withDeadline } from "../kit/deadline";
import { currentPosition } from "../kit/device-position";
import { reportFault, unheard } from "../kit/faults";
import { readFresh } from "../kit/fresh-read";
import { uuid } from "../kit/ids";
import { serverNow } from "../kit/server-time";
import type { ChatAddress } from "../model/chat-address";
import { accountChanged, captureIdentity, isCurrentIdentity } from "../store/device-record";
import { isStopAsked, isUnfinished, showSharing } from "../store/live-sessions";
import * as offlineStore from "../store/offline-store";
import { openChatPanel } from "./chat-panel";
import { createLiveLocationLedger } from "./live-location-ledger";
import { createLiveLocationManager } from "./live-location-manager";
import type { ShownSharing } from "./live-location-records";
import type { LiveLocationChange } from "./live-location-tracker";
import { liveLocationCreateForm } from "./live-location-ui";

/** The location sharings of this page. Its timer only runs while there is one. */

const restoreMs = 15_000;
const fixMs = 15_000;

/** The current position of the device. */
async function findPlace(): Promise<GeolocationCoordinates> {
  const fix = () =>
    currentPosition({
      enableHighAccuracy: true,
      maximumAge: 10_000,
      timeout: 12_000,
      missing: "Геолокация недоступна",
      failed: "Не удалось получить местоположение. Проверьте разрешения.",
    });
  const late = () => new Error("Не удалось определить точку. Проверьте разрешение геолокации.");
  return (await withDeadline(fixMs, fix, late)).coords;
}

function createLiveSharing(app: App) {
  const ledger = createLiveLocationLedger();
  let bound: offlineStore.OfflineIdentity | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** The last status that was reported of each sharing, so that a lost signal is told once and not at every attempt. */
  const told = new Map<string, string>();
  /** Sharings of which their dialog has said that they run. Closing it leaves only these. */
  const known = new Set<string>();

  function tellTrouble({ id, owner, status, error }: LiveLocationChange): void {
    const isNews = told.get(id) !== status;
    if (status !== "updating" && status !== "stopping") told.set(id, status);
    if (isNews && owner === app.getOwner() && (status === "stop-pending" || status === "permission-or-signal"))
      app.notice(error);
  }

  const manager = createLiveLocationManager({
    ledger,
    isCurrent: (owner, epoch) => app.getOwner() === owner && bound?.owner === owner && bound.epoch === epoch,
    async api(path, body, owner) {
      const isOwn =
        bound?.owner === owner && app.getOwner() === owner && (await isCurrentIdentity(offlineStore, bound));
      if (!isOwn) throw accountChanged();
      return body ? app.api(path, body, owner) : readFresh(path, owner);
    },
    onChange: tellTrouble,
  });

  function release(): void {
    clearTimeout(timer);
    manager.dispose();
    bound = null;
  }
  window.addEventListener("quilba-account-context-changed", () => {
    if (bound && bound.owner !== app.getOwner()) release();
  });

  /** Binds the manager to the signed-in account, and returns its identity. */
  async function ensure(): Promise<offlineStore.OfflineIdentity> {
    const owner = app.getOwner();
    const identity = owner && (await captureIdentity(offlineStore, owner));
    if (!identity || app.getOwner() !== owner) throw accountChanged();
    if (bound?.epoch !== identity.epoch || bound.owner !== owner) bound = identity;
    manager.bind(identity.owner, identity.epoch);
    return identity;
  }

  /** Sets the timer while something is shared, or a stop still has to reach the server. */
  async function planRestore({ owner, epoch }: offlineStore.OfflineIdentity): Promise<void> {
    const isBusy = (await ledger.list(owner, epoch)).some((session) => isUnfinished(session, serverNow()));
    clearTimeout(timer);
    if (isBusy) timer = setTimeout(restore, restoreMs);
  }

  async function restore(): Promise<void> {
    try {
      const identity = await ensure();
      if (navigator.onLine) await manager.restore(identity.owner, identity.epoch).catch(unheard);
      await planRestore(identity);
    } catch (error) {
      reportFault(error);
      // the account is signing out; the next page resumes what is left
    }
  }

  /** Starts a sharing from its dialog. Whoever closes that before it is through doesn't want to be seen. */
  async function start(id: string, address: ChatAddress, hours: number, { isCurrent, life }: Panel): Promise<void> {
    const { latitude: lat, longitude: lng, accuracy } = await findPlace();
    const identity = await ensure();
    if (!isCurrent()) return;
    const input = { id, ...address, hours, lat, lng, accuracy };
    const stop = () => manager.stop(id, identity.owner, identity.epoch);
    // the server may show the place already, though its answer takes long or was lost
    life.own(() => known.has(id) || stop().catch(unheard));
    try {
      await manager.start(input, identity.owner, identity.epoch);
    } finally {
      // the first wish to stop may have come before there was anything to stop
      if (life.ended) await stop().catch(unheard);
      await planRestore(identity);
    }
  }

  /** Whether a sharing was stopped after a failed start: its id can't be used again. */
  async function isUsedUp(id: string): Promise<boolean> {
    const { owner, epoch } = await ensure();
    return (await ledger.list(owner, epoch)).some((session) => session.id === id && isStopAsked(session));
  }

  return {
    restore,

    /** Stops the sharing on this device at once, and on the server as soon as it can be reached. */
    async stop(sharing: ShownSharing): Promise<ShownSharing> {
      const identity = await ensure();
      const { owner, epoch } = identity;
      // the sharing may have been started on another device
      await ledger.remember(owner, sharing, epoch).catch(unheard);
      const failure = await manager.stop(sharing.id, owner, epoch).then(
        () => null,
        (error: unknown) => ({ error }),
      );
      await planRestore(identity);
      const session = (await ledger.list(owner, epoch)).find(({ id }) => id === sharing.id);
      if (failure && !(session && isStopAsked(session))) throw failure.error;
      return showSharing(sharing, session, serverNow());
    },

    async openDialog(): Promise<void> {
      const { state } = app;
      const owner = app.getOwner();
      const row = state.chats.find(({ id }) => id === state.chat);
      if (!owner || !row) return;
      if (!navigator.onLine) return app.notice("Для начала передачи подключитесь к интернету");
      const address: ChatAddress = { scope: row.scope, target: row.id };
      const panel = openChatPanel(app, {
        title: "Делиться геопозицией",
        owner,
        chat: row.id,
      });
      const { root, isCurrent, close } = panel;
      let id = uuid();
      root.append(
        liveLocationCreateForm({
          isCurrent,
          close,
          async start(hours) {
            if (await isUsedUp(id)) id = uuid();
            try {
              await start(id, address, hours, panel);
            } catch (error) {
              if (sendingFailure(error) === "taken") {
                // the failure says that the earlier one is there
                known.add(id);
                id = uuid();
              }
              throw error;
            }
            if (!isCurrent()) return;
            known.add(id);
            close();
            await app.press({ newestMessages: "" });
          },
        }),
      );
    },
  };
}

const sharings = new WeakMap<App, ReturnType<typeof createLiveSharing>>();

/** The page's only instance. */
export function liveSharingOf(app: App): ReturnType<typeof createLiveSharing> {
  const sharing = sharings.get(app) ?? createLiveSharing(app);
  sharings.set(app, sharing);
  return sharing;
}
