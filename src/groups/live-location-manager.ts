/*
 * Leads a sharing through the ledger, the server and the tracker in a fixed order. A start takes
 * the lock, stores the intent, asks the server and only then begins to track; a stop silences the
 * tracker first, then marks the ledger, asks the server and confirms. `bind` must come before
 * other work, since calls for an identity that isn't bound are refused. What breaks off in between
 * stays in the ledger, where `restore` finds it and takes it up or ends it.
 */
import { orElse, unheard } from "../kit/faults";
import { statusOf } from "../kit/records";
import { accountChanged } from "../store/device-record";
import { isStopAsked, type LiveLocationSession } from "../store/live-sessions";
import type { OfflineIdentity } from "../store/offline-store";
import type { LiveLocationLedger } from "./live-location-ledger";
import { isSharing, type LiveLocationIntent, type LiveLocationSharing } from "./live-location-records";
import {
  type AccountRequest,
  createLiveLocationTracker,
  type LiveLocationChange,
  type LiveLocationTrackerOptions,
  locationsPath,
} from "./live-location-tracker";

/**
 * Starts, stops and resumes the location sharings of this account. Only the window that holds a lock watches the
 * position, but every window can stop a sharing.
 */

export interface LiveLocationManagerOptions extends Pick<LiveLocationTrackerOptions, "geolocation" | "onChange"> {
  /** Reads must reach the server: by a copy on the device, a sharing that has ended would be resumed. */
  api: AccountRequest;
  ledger: LiveLocationLedger;
  /** Whether this account, in this epoch, still uses the device. */
  isCurrent: (owner: string, epoch: number) => boolean;
  /**
   * Spread first, so the manager's own `api`, `isOwner`, `geolocation` and `onChange` win over the
   * ones given here.
   */
  trackerOptions?: Partial<LiveLocationTrackerOptions>;
  /** Null when this page is the only one. */
  locks?: Pick<LockManager, "request"> | null;
}

/**
 * The first point travels with the creation; the ledger stores none of its coordinates.
 */
export interface LiveLocationInput extends LiveLocationIntent {
  lat: number;
  lng: number;
  accuracy: number | null;
}

/**
 * After these answers to a read, resuming is given up and the entry is stopped. Other failures
 * leave it for the next `restore`.
 */
const gone = new Set([403, 404, 410]);

export function createLiveLocationManager({
  api,
  ledger,
  isCurrent,
  geolocation,
  onChange = () => undefined,
  trackerOptions,
  locks = navigator.locks,
}: LiveLocationManagerOptions) {
  // A new object with each binding. Calls compare it by reference, so one that began before an
  // unbinding fails even when the same owner and epoch are bound again.
  let bound: OfflineIdentity | null = null;
  let leadership: { bound: OfflineIdentity; release: () => void } | null = null;
  // Shared by calls that come together: a second request for the lock from this same window would
  // find it taken and fail.
  let claiming: Promise<void> | null = null;
  let isRestoring = false;
  /** Sharings that are being created, which `restore` leaves alone. */
  const starting = new Set<string>();

  const isBound = (identity: OfflineIdentity) => identity === bound && isCurrent(identity.owner, identity.epoch);

  function check(identity: OfflineIdentity | null): asserts identity {
    if (!identity || !isBound(identity)) throw accountChanged();
  }

  /** The bound identity. Fails when the call is meant for another one. */
  function take(owner: string, epoch: number): OfflineIdentity {
    const identity = bound?.owner === owner && bound.epoch === epoch ? bound : null;
    check(identity);
    return identity;
  }

  /** Waits for `work`, and fails when the account has changed meanwhile. */
  async function during<Result>(identity: OfflineIdentity, work: Promise<Result>): Promise<Result> {
    const result = await work;
    check(identity);
    return result;
  }

  const tracker = createLiveLocationTracker({
    ...trackerOptions,
    geolocation,
    onChange,
    async api(path, body, owner) {
      // The account may have changed since the tracker planned this request, so it is looked at
      // again right before sending.
      check(bound);
      return api(path, body, owner);
    },
    isOwner: (owner) => bound?.owner === owner && isBound(bound),
  });

  // Ends the work on this device only. Neither the server nor the ledger hears of it, so the
  // sharings can be resumed later by this or another window.
  function unbind(): void {
    leadership?.release();
    leadership = null;
    tracker.dispose();
    bound = null;
  }

  /** Holds the lock until the account changes or the page closes. */
  async function claim(identity: OfflineIdentity, service: Pick<LockManager, "request">): Promise<void> {
    // Settles as soon as the lock is held or refused, whereas the request to the lock service
    // stays open until the release.
    await new Promise<void>((resolve, reject) => {
      const hold = async (lock: Lock | null) => {
        // With `ifAvailable` a lock held elsewhere comes as null instead of being waited for.
        if (!lock)
          throw new Error("Передача геопозиции уже управляется в другом окне QUILBA. Закройте его и повторите.");
        // The account may have changed before the lock was granted; throwing here gives it back.
        check(identity);
        // The browser keeps the lock as long as this promise is open, so `release` is what frees
        // it.
        await new Promise<void>((release) => {
          leadership = { bound: identity, release };
          resolve();
        });
      };
      // The name contains the owner, so windows of different accounts don't keep each other out. A
      // failure after `resolve` no longer has an effect here.
      service.request(`quilba-live-location-${identity.owner}`, { ifAvailable: true }, hold).catch(reject);
    });
  }

  async function lead(identity: OfflineIdentity): Promise<void> {
    // Null waives the lock; undefined means that the browser has none, and is refused below.
    if (locks === null) return;
    if (!locks)
      throw new Error(
        "Этот браузер не поддерживает безопасную передачу геопозиции. Используйте обновлённое приложение.",
      );
    // A claim that was under way may have been made for an earlier identity, so the leadership is
    // looked at again after the wait.
    while (leadership?.bound !== identity) {
      claiming ??= claim(identity, locks).finally(() => {
        // Cleared after a failure too, or later calls would get the same old refusal.
        claiming = null;
      });
      await during(identity, claiming);
    }
  }

  const entryOf = (sessions: readonly LiveLocationSession[], id: string) => sessions.find((entry) => entry.id === id);

  async function stopEntry(identity: OfflineIdentity, id: string): Promise<void> {
    const { owner, epoch } = identity;
    // Comes before anything that waits, so points cease even when the store or the network fails.
    const wasHere = tracker.pause(id);
    // A failure to store isn't the end: the server is asked all the same, and `isMarked` decides
    // what is said if that fails too.
    const isMarked = await ledger.markStop(owner, id, epoch).then(() => true, orElse(false));
    check(identity);
    try {
      await api(locationsPath, { action: "stop", id }, owner);
    } catch (error) {
      // Only the window that tracked the sharing tells of it here; other callers learn it from the
      // error.
      if (isMarked && wasHere)
        onChange({
          id,
          owner,
          status: "stop-pending",
          error:
            "На этом устройстве передача остановлена. Сервер ещё не подтвердил остановку; повторите при подключении.",
        });
      // The mark is stored, so `restore` will send the stop again. Without it nothing would, and
      // the user is asked to repeat it.
      if (isMarked) throw error;
      throw new Error(
        "Передача на устройстве остановлена, но не удалось сохранить запрос и подтвердить остановку на сервере. Повторите остановку.",
      );
    }
    check(identity);
    await during(identity, ledger.confirmStopped(owner, id, epoch));
    onChange({ id, owner, status: "stopped", error: "" });
  }

  /** Stores the server's sharing and begins to track it. False when the sharing was stopped meanwhile. */
  async function beginTracking(identity: OfflineIdentity, sharing: LiveLocationSharing): Promise<boolean> {
    const { owner, epoch } = identity;
    const entry = entryOf(await during(identity, ledger.remember(owner, sharing, epoch)), sharing.id);
    // A stop from any window may have reached the ledger while the server was creating the
    // sharing, possibly before the server knew it. So it is sent again now.
    if (!entry || isStopAsked(entry)) {
      await stopEntry(identity, sharing.id);
      return false;
    }
    // The ledger keeps the higher of both numbers, so the next point doesn't fall behind one
    // already counted.
    tracker.track({ ...sharing, sequence: entry.sequence }, owner);
    return true;
  }

  async function resume(identity: OfflineIdentity, id: string): Promise<void> {
    const { owner, epoch } = identity;
    // Before the read, so that two windows don't both go on to track the same sharing.
    await lead(identity);
    const sharing = await during(identity, api(`${locationsPath}?${new URLSearchParams({ id })}`, undefined, owner));
    if (isSharing(sharing) && sharing.active) await beginTracking(identity, sharing);
    else await during(identity, ledger.confirmStopped(owner, id, epoch));
  }

  async function restoreEntry(identity: OfflineIdentity, { id, status }: LiveLocationSession): Promise<void> {
    const { owner, epoch } = identity;
    if (status === "stopped" || starting.has(id)) return;
    const tellChange = (change: Pick<LiveLocationChange, "status" | "error">) => onChange({ id, owner, ...change });
    // Needs no lock, as nothing will be tracked. A failure is reported but doesn't keep `restore`
    // from the remaining entries.
    if (status === "stop-pending") {
      const error = "Остановка ожидает подключения к серверу";
      return stopEntry(identity, id).catch(() => tellChange({ status: "stop-pending", error }));
    }
    if (tracker.isTracking(id)) return;
    try {
      await resume(identity, id);
    } catch (error) {
      check(identity);
      // This covers a lock held by another window as well as a missing network. The entry stays as
      // it is, and the next `restore` tries again.
      if (!gone.has(statusOf(error)))
        return tellChange({ status: "waiting", error: "Восстановление трансляции ожидает подключения" });
      // `stopEntry` marks it too, but passes over a failure to store; here that failure is thrown.
      await ledger.markStop(owner, id, epoch);
      await stopEntry(identity, id).catch(unheard);
    }
  }

  return {
    bind(owner: string, epoch: number): void {
      // Binding the same account again must not end the sharings that are running.
      if (bound?.owner === owner && bound.epoch === epoch) return;
      unbind();
      bound = { owner, epoch };
    },

    /** The result isn't `active` when a stop came before the server's answer. */
    async start(input: LiveLocationInput, owner: string, epoch: number): Promise<LiveLocationSharing> {
      const identity = take(owner, epoch);
      // Set before the first wait, so that a `restore` meanwhile doesn't take the stored intent
      // for a leftover.
      starting.add(input.id);
      try {
        // Comes before the intent is stored, so a window without the lock leaves no entry.
        await lead(identity);
        await during(identity, ledger.rememberIntent(owner, input, epoch));
        const sharing = await during(identity, api(locationsPath, { ...input, action: "create" }, owner));
        if (!isSharing(sharing)) throw new Error("Сервер не подтвердил трансляцию");
        return { ...sharing, active: await beginTracking(identity, sharing) };
      } finally {
        starting.delete(input.id);
      }
    },

    async stop(id: string, owner: string, epoch: number): Promise<void> {
      const identity = take(owner, epoch);
      await stopEntry(identity, id);
    },

    async restore(owner: string, epoch: number): Promise<void> {
      const identity = take(owner, epoch);
      // A second call returns at once and doesn't wait for the first.
      if (isRestoring) return;
      isRestoring = true;
      try {
        for (const entry of await during(identity, ledger.list(owner, epoch))) {
          await restoreEntry(identity, entry);
          // An entry may end without an error although the account has changed, so this is checked
          // before the next one.
          check(identity);
        }
      } finally {
        isRestoring = false;
      }
    },

    dispose: unbind,
  };
}
