/*
 * Adds a menu entry whose dialog tells what incoming calls need on this phone. A device that can
 * report its status gets the list of conditions, anything else a short explanation. In the list, a
 * check writes the phone's own answers at once and then asks the server, whose text arrives later
 * in a paragraph of its own. Opening, another section, the repeat button and a return to the page
 * all start the same check. A running number, shared with the settings buttons, keeps late answers
 * from replacing newer texts.
 */
import { openDialog } from "../kit/dialogs";
import { reportFault } from "../kit/faults";
import { elementOf, fill, html } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import { partsOf } from "../kit/parts";
import { soundSectionLabels } from "../sounds/sound-sections";
import { backgroundDiagnosticLines } from "./background-diagnostics";
import { type IncomingCallDisplayStatus, readDisplayStatus } from "./call-display-status";
import type { NativePushConfig } from "./native-push-registration";
import { isMoment, pushTokenDiagnosticLines, pushTransportLabel } from "./push-token-diagnostics";
import { webviewCapabilities } from "./webview-capabilities";

export interface CallScreenOptions {
  /** The menu to which the entry is added. */
  target: Element | null;
  /**
   * Used only to learn when the page becomes visible again.
   */
  document?: Document;
  /**
   * It must have `incomingCallDisplayStatus` for the list of conditions to open; its other methods
   * decide which settings buttons are shown.
   */
  device?: QuilbaDevice;
  /** Reads how the server notifies phones. */
  readTransport?: () => Promise<NativePushConfig | undefined>;
}

/**
 * The keys are fields of the status, and their order here is the order of the lines in the dialog.
 */
const permissions = {
  notificationsAllowed: "Уведомления",
  fullScreenAllowed: "Полноэкранный вызов",
  callChannelAllowed: "Уведомления звонков в разделе",
  callChannelHighPriority: "Высокий приоритет входящего звонка",
  microphoneGranted: "Микрофон для аудиозвонка",
  cameraGranted: "Камера для видеозвонка",
};

/**
 * A Map looks its keys up without converting them: the number 0 is found, but the string "0" isn't
 * and ends up as "не удалось проверить".
 */
const googleWords = new Map<unknown, string>([
  [0, "доступны"],
  [1, "отсутствуют"],
  [2, "требуют обновления"],
  [3, "отключены"],
  [9, "не прошли проверку"],
  [18, "обновляются"],
]);

/** What has become of the last notification that the phone received. */
const outcomes = new Map<unknown, string>([
  ["received", "Push получен, обработка начата"],
  ["invalid-event", "Push отклонён: некорректное или просроченное событие"],
  ["notification-service-unavailable", "Служба уведомлений Android недоступна"],
  ["duplicate-or-expired", "Повторное или просроченное уведомление пропущено"],
  ["notification-permission-denied", "Android запретил уведомления"],
  ["notifications-disabled", "Уведомления QUILBA отключены в Android"],
  ["channel-unavailable", "Канал уведомлений недоступен"],
  ["channel-disabled", "Канал уведомлений отключён"],
  ["call-notification-requested", "Android получил запрос на показ звонка; видимость ещё требует проверки"],
  ["message-notification-requested", "Android получил запрос на показ сообщения"],
  [
    "missed-call-notification-requested",
    "Android получил запрос на показ пропущенного звонка; видимость уведомления ещё требует проверки",
  ],
  ["notification-security-denied", "Android отклонил показ уведомления"],
  ["not-observed", "Получение push на этом устройстве ещё не зафиксировано"],
]);

const unchecked = "не удалось проверить";
/**
 * Compares with `true` and `false` exactly, so a missing field or a value such as "yes" is called
 * unchecked rather than refused.
 */
const answer = (value: unknown) => (value === true ? "разрешено" : value === false ? "не разрешено" : unchecked);

function diagnosticLines(status: IncomingCallDisplayStatus): string[] {
  const { googlePlayServicesStatus: google, lastPushReceivedAt: at } = status;
  const lines = pushTokenDiagnosticLines(status);
  // A status without this field gets no line about Google, while one with an unknown value gets a
  // line that says so.
  if ("googlePlayServicesStatus" in status)
    lines.push(`Сервисы Google для фоновых уведомлений: ${googleWords.get(google) ?? unchecked}`);
  lines.push(
    isMoment(at) ? `Последний push: ${new Date(at).toLocaleString()}` : "Время получения push пока не подтверждено",
  );
  // A result that isn't in the table adds no line, so a new word from the shell is never shown
  // raw.
  const outcome = outcomes.get(status.lastPushResult);
  if (outcome) lines.push(outcome);
  return [...lines, ...backgroundDiagnosticLines(status)];
}

/**
 * A status that can't be read is reported as a fault and becomes an empty one. The dialog still
 * opens then, and each permission in it is called unchecked.
 */
function readSafely(device: QuilbaDevice, section: string): IncomingCallDisplayStatus {
  try {
    return readDisplayStatus(device, section);
  } catch (error) {
    reportFault(error);
    return {};
  }
}

const closeButton = html`<button type="button" data-close aria-label="Закрыть">Закрыть</button>`;

function openExplanation(device: QuilbaDevice | undefined): HTMLDialogElement {
  // A device without the status method is an Android build that can't tell; no device at all means
  // a browser.
  const reason = device
    ? "Эта Android-сборка не передаёт сведения о входящих звонках. Разрешения и регистрацию устройства здесь проверить нельзя."
    : "Это компьютерное демо. Настройки заблокированного экрана и состояние Android push проверяются на самом телефоне; этот браузер их не показывает.";
  return openDialog(html`<dialog class="sheet call-conditions" aria-label="Входящие звонки">
    <h2>Входящие звонки</h2>
    <p>${reason} ${webviewCapabilities().join(". ")}</p>
    ${closeButton}
  </dialog>`);
}

/**
 * Lists everything that an incoming call needs on a locked screen, section by section, with buttons for Android's
 * settings.
 */
function openConditions(
  device: QuilbaDevice,
  { page, readTransport }: { page: Document; readTransport: NonNullable<CallScreenOptions["readTransport"]> },
): HTMLDialogElement {
  // Each settings button is drawn only if the device has the method behind it.
  const dialog = openDialog(html`<dialog class="sheet call-conditions" aria-label="Входящие звонки">
    <h2>Входящие звонки</h2>
    <label>Раздел звонков<select>${Object.entries(soundSectionLabels).map(
      ([section, name]) => html`<option value="${section}">${name}</option>`,
    )}</select></label>
    <div role="status"></div>
    <p data-server></p>
    ${device.requestNotifications && html`<button class="choice" type="button" data-icon="bell" data-open="notifications">Разрешить уведомления</button>`}
    ${device.openIncomingCallSettings && html`<button class="choice" type="button" data-icon="call" data-open="screen">Полноэкранный входящий звонок</button>`}
    ${device.openSectionNotificationSettings && html`<button class="choice" type="button" data-icon="melody" data-open="section">Звук и уведомления этого раздела</button>`}
    <button class="primary" type="button">Проверить снова</button>
    ${closeButton}
  </dialog>`);
  const life = createLifetime();
  const part = partsOf(dialog);
  const section = part<HTMLSelectElement>("select");
  const server = part("[data-server]");
  // The number of the latest check. If opening asks as 1 and a change of section as 2, an answer
  // to 1 that comes last finds 1 !== 2 and is dropped.
  let newest = 0;

  async function showConditions(): Promise<void> {
    const ticket = ++newest;
    const status = readSafely(device, section.value);
    const { googlePlayServicesStatus: google } = status;
    // The phone's part is filled in before the server is asked, so a slow or failing server
    // doesn't hold it back.
    fill(
      part("[role=status]"),
      html`${webviewCapabilities().map((line) => html`<p>${line}</p>`)}
        ${Object.entries(permissions).map(([field, name]) => {
          const value = status[field as keyof typeof permissions];
          return html`<p${value === false && html` class="missing"`}>${name}: ${answer(value)}</p>`;
        })}
        ${diagnosticLines(status).map((line) => html`<p>${line}</p>`)}`,
    );
    server.textContent = "Проверяем подключение входящих…";
    // Both outcomes end as a text, so a rejected question is shown instead of being thrown. A
    // Google status that isn't a whole number goes on as null; plain `Number` would turn the
    // string "0" into 0, which means that the services work.
    const text = await readTransport().then(
      (config) => pushTransportLabel(config, status, Number.isInteger(google) ? Number(google) : null),
      () => "Не удалось проверить подключение входящих. Настройки разрешений показаны отдельно.",
    );
    // The answer may also come after the dialog has left the page, and then there is nothing to
    // write to.
    if (ticket === newest && dialog.isConnected) server.textContent = text;
  }

  const actions: Record<string, () => unknown> = {
    notifications: () => device.requestNotifications?.(),
    screen: () => device.openIncomingCallSettings?.(),
    // The section is read at the press, so the button opens the settings of the one chosen at that
    // moment.
    section: () => device.openSectionNotificationSettings?.(section.value, "calls"),
  };
  for (const button of dialog.querySelectorAll<HTMLElement>("[data-open]"))
    button.onclick = () => {
      try {
        actions[button.dataset.open ?? ""]?.();
      } catch {
        newest += 1; // a late answer of the server must not replace this text
        server.textContent = "Не удалось открыть настройки. Откройте настройки QUILBA в Android.";
      }
    };
  section.onchange = showConditions;
  part(".primary").onclick = showConditions;
  // Someone who comes back from Android's settings sees the new state without pressing the repeat
  // button; hiding the page starts no check.
  life.listen(page, "visibilitychange", () => {
    if (!page.hidden) void showConditions();
  });
  // The listener is on the page and not on the dialog, so it has to be ended here; otherwise
  // closed dialogs would go on asking at each return.
  dialog.addEventListener("close", life.end);
  void showConditions();
  return dialog;
}

/**
 * Adds the menu entry "Входящие звонки · настройки экрана". In a browser, its dialog says that the phone shows more.
 */
export function mountCallScreenSettings({
  target,
  document: page = document,
  device = window.QuilbaDevice,
  readTransport = async () => undefined,
}: CallScreenOptions): HTMLElement | null {
  if (!target) return null;
  let dialog: HTMLDialogElement | null = null;
  const entry = elementOf(html`<button type="button" data-icon="call">Входящие звонки · настройки экрана</button>`);
  entry.onclick = () => {
    // A second press while the dialog is open only focuses it. After closing, a new one is built
    // and reads the status afresh.
    if (dialog?.open) return dialog.focus();
    dialog = device?.incomingCallDisplayStatus
      ? openConditions(device, { page, readTransport })
      : openExplanation(device);
  };
  target.append(entry);
  return entry;
}
