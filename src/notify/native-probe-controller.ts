import { isId } from "../kit/ids";
import { askDevice, askDeviceRecord } from "../kit/native-device";
import { isRecord, messageOf, statusOf } from "../kit/records";

/**
 * Sends a test notification from the server to this phone. The page can't see the notification itself: the shell
 * keeps a receipt for it, and the server only says whether it was sent.
 */

export interface ProbeRecord {
  owner: string;
  probeId: string;
  startedAt: number;
  /** No other test is sent before this time. */
  expiresAt: number;
  /** The push service has accepted it. */
  accepted: boolean;
  /** The phone has received it. */
  received: boolean;
  outcome: "unknown" | "accepted" | "sending";
  /** The text with which the server has refused it. */
  error?: string;
  receivedAt?: number;
  /** How Android has shown it. */
  presentation?: string;
}

export type ProbeView = Partial<ProbeRecord> & { busy: boolean; received: boolean };

export interface ProbeOptions {
  device: QuilbaDevice;
  readOwner: () => Promise<string>;
  readToken: () => Promise<string>;
  /** Reads the server's settings, or sends the test when there is a body. */
  request: (body: object | undefined, owner: string) => Promise<unknown>;
}

export interface ProbeControllerOptions extends ProbeOptions {
  /** The last state of an earlier dialog on this page. */
  restoreRecord?: ProbeView | null;
  now?: () => number;
  makeId?: () => string;
}

const windowMs = 60_000;
const dayMs = 86_400_000;

export const nativeProbeSupported = (device: QuilbaDevice | undefined): boolean =>
  askDevice(device, "diagnosticProbeProtocol") === 1 && typeof device?.diagnosticProbeReceipt === "function";

const presentations = new Map<unknown, string>([
  ["notification-requested", "Android получил запрос на показ. Звук и видимость проверьте на телефоне."],
  ["notifications-blocked", "Уведомления отключены в Android."],
  ["channel-blocked", "Канал сообщений отключён в Android."],
  ["notification-failed", "Android не подтвердил запрос показа."],
]);

export function nativeProbeMessage({ received, presentation, error, accepted, probeId }: ProbeView): string {
  if (received)
    return `Тест получен этим устройством. ${presentations.get(presentation) ?? "Показ уведомления пока не подтверждён."}`;
  if (error) return error;
  if (accepted) return "Сервис принял отправку. Получение на телефоне пока не подтверждено.";
  if (probeId) return "Подтверждения отправки пока нет. Проверьте получение на телефоне.";
  return "Отправьте тестовое уведомление на этот телефон.";
}

const isProbeId = (value: unknown): value is string => typeof value === "string" && /^[a-f0-9]{32}$/.test(value);

const randomId = () =>
  Array.from(crypto.getRandomValues(new Uint8Array(16)), (byte) => byte.toString(16).padStart(2, "0")).join("");

/** HTTP statuses with which the server refuses a test without sending it. */
const refusals = new Set([400, 401, 403, 404, 409, 429]);

/** How long to wait after a refusal, in ms. */
function pauseAfter(error: unknown): number {
  const asked = isRecord(error) ? error.retryAfterMs : undefined;
  if (typeof asked === "number" && Number.isFinite(asked)) return Math.min(Math.max(asked, 0), windowMs);
  return statusOf(error) === 429 ? windowMs : 0;
}

const newRecord = (owner: string, probeId: string, startedAt: number): ProbeRecord => ({
  owner,
  probeId,
  startedAt,
  expiresAt: startedAt + windowMs,
  accepted: false,
  received: false,
  outcome: "unknown",
});

/**
 * Restores the state of an earlier dialog if its test still matters to this account. The phone is asked again what
 * it has received.
 */
function restore(view: ProbeView | null | undefined, owner: string, now: number): ProbeRecord | null {
  const { probeId, startedAt = Number.NaN, expiresAt = Number.NaN } = view ?? {};
  if (view?.owner !== owner || !isProbeId(probeId)) return null;
  if (!Number.isSafeInteger(startedAt) || !Number.isSafeInteger(expiresAt)) return null;
  if (startedAt > now || now - startedAt > dayMs) return null;
  if (expiresAt < startedAt || expiresAt > startedAt + windowMs) return null;
  const { accepted = false, outcome = "unknown", error } = view;
  return { ...newRecord(owner, probeId, startedAt), expiresAt, accepted, outcome, error };
}

export function createNativeProbeController({
  device,
  readOwner,
  readToken,
  request,
  restoreRecord,
  now = Date.now,
  makeId = randomId,
}: ProbeControllerOptions) {
  const supported = nativeProbeSupported(device);
  let earlier = restoreRecord;
  let record: ProbeRecord | null = null;
  let isBusy = false;
  let isDisposed = false;

  const state = (): ProbeView => (record ? { ...record, busy: isBusy } : { busy: isBusy, received: false });

  /** Drops the result when the dialog was closed meanwhile. */
  async function whileOpen<Result>(work: Promise<Result>): Promise<Result> {
    const [outcome] = await Promise.allSettled([work]);
    if (isDisposed) throw new Error("Проверка закрыта");
    if (outcome.status === "rejected") throw outcome.reason;
    return outcome.value;
  }

  async function takeOwner(): Promise<string> {
    const owner = await whileOpen(readOwner());
    if (!isId(owner)) throw new Error("Войдите в аккаунт");
    if (record?.owner !== owner) record = null;
    record ??= restore(earlier, owner, now());
    earlier = null;
    return owner;
  }

  function readReceipt(owner: string): void {
    const receipt = askDeviceRecord(device, "diagnosticProbeReceipt", record?.probeId ?? "latest", owner);
    if (receipt?.protocol !== 1) return;
    const { probeId, receivedAt, presentation } = receipt;
    if (!isProbeId(probeId) || (record && record.probeId !== probeId)) return;
    if (typeof receivedAt !== "number" || !Number.isSafeInteger(receivedAt)) return;
    if (receivedAt <= 0 || receivedAt > now() || now() - receivedAt > dayMs) return;
    record ??= newRecord(owner, probeId, receivedAt);
    record.received = true;
    record.receivedAt = receivedAt;
    record.presentation = typeof presentation === "string" ? presentation : "received";
  }

  /** Answers whether the server has replied. */
  async function sendTest(test: ProbeRecord, token: string): Promise<boolean> {
    const { owner, probeId } = test;
    try {
      const reply = await whileOpen(request({ action: "probe", token, probeId }, owner));
      // a reply about another test, or one that claims to know what the phone received, is ignored
      if (!isRecord(reply) || reply.probeId !== probeId || reply.deliveryConfirmed !== false) return true;
      test.accepted = reply.accepted === true;
      if (reply.outcome === "accepted") test.outcome = "accepted";
      else if (reply.pending === true) test.outcome = "sending";
      return true;
    } catch (error) {
      if (isDisposed) throw error;
      if (refusals.has(statusOf(error))) {
        test.error = messageOf(error);
        test.expiresAt = now() + pauseAfter(error);
      }
      return false;
    }
  }

  async function takeTest(): Promise<void> {
    const owner = await takeOwner();
    const insistOnOwner = async (text: string) => {
      if ((await whileOpen(readOwner())) === owner) return;
      record = null;
      throw new Error(text);
    };
    if (!record || record.expiresAt <= now()) {
      const server = await whileOpen(request(undefined, owner));
      if (!isRecord(server) || server.diagnosticProtocol !== 1)
        throw new Error("Сервер пока не поддерживает этот тест");
      const token = await whileOpen(readToken());
      await insistOnOwner("Аккаунт изменился. Повторите проверку");

      const probeId = makeId();
      if (!isProbeId(probeId)) throw new Error("Не удалось подготовить проверку");
      const test = newRecord(owner, probeId, now());
      record = test;
      const contextChanged = "Контекст проверки изменился";
      const hasReplied = await sendTest(test, token);
      if (record !== test) throw new Error(contextChanged);
      await insistOnOwner(hasReplied ? contextChanged : "Аккаунт изменился. Проверка отменена");
    }
    readReceipt(owner);
  }

  return {
    supported,
    state,

    /** Asks the phone whether it has received the test. */
    async refresh(): Promise<ProbeView> {
      if (!isDisposed && supported) readReceipt(await takeOwner());
      return state();
    },

    /** Sends a test, unless one is already on its way. */
    async start(): Promise<ProbeView> {
      if (isDisposed) throw new Error("Проверка закрыта");
      if (isBusy) return state();
      if (!supported) throw new Error("Для теста нужно обновить демо на телефоне");
      isBusy = true;
      try {
        await takeTest();
      } finally {
        isBusy = false;
      }
      return state();
    },

    dispose(): void {
      isDisposed = true;
      record = null;
    },
  };
}
