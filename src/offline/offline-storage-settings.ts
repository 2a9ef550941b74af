/*
 * Builds the storage dialog and ties it to the account that was in use when it opened. The
 * handlers and the answers that arrive late ask `isCurrent` before they touch the dialog, so
 * nothing of one account shows up or is saved under another. Progress of the preparation comes in
 * as window events, and the button that asks for a preparation sends one out. Closing the dialog
 * ends the shared lifetime, after which late answers are dropped.
 */
import { announce } from "../kit/announce";
import { openDialog } from "../kit/dialogs";
import { reportFault } from "../kit/faults";
import { decimal } from "../kit/formats";
import { html } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import { partsOf } from "../kit/parts";
import { messageOf } from "../kit/records";
import { isCurrentIdentity } from "../store/device-record";
import type { OfflineIdentity } from "../store/offline-store";
import * as offlineStore from "../store/offline-store";
import { mountChatCacheSettings } from "./chat-cache-settings";
import { type MediaMode, offlineMediaMode, saveOfflineMediaMode } from "./offline-media-mode";
import { preparationText } from "./preparation-text";
import { storageDurability, storageDurabilityText } from "./storage-durability";

/**
 * The dialog "Память и офлайн": shows how safe and how large the saved data are, and sets which attachments are saved.
 */

const modes: Record<MediaMode, string> = {
  small: "Экономно · до 32 МБ",
  standard: "Обычно · до 128 МБ",
  all: "Все доступные · пока хватает места",
};

/**
 * The `data-` attributes are the hooks by which `openStorageSettings` finds the parts, so both
 * must change together. The button for lasting storage starts disabled, until the state of the
 * storage is known.
 */
const dialogMarkup = (current: MediaMode) => html`<dialog class="sheet storage" aria-label="Память и офлайн">
  <h2>Память и офлайн</h2>
  <p data-durability role="status">Проверяем постоянное хранение…</p>
  <button class="text-button" type="button" data-persist disabled>Защитить локальные черновики от автоматической очистки</button>
  <p data-usage>Проверяем объём…</p>
  <label>Автоматическое сохранение вложений<select>${Object.entries(modes).map(([mode, text]) => html`<option value="${mode}"${mode === current && html` selected`}>${text}</option>`)}</select></label>
  <p class="hint">Это ориентир общего объёма данных QUILBA. Сохранённое не удаляем. При нехватке места новые автоматические копии откладываются. Текст истории готовится отдельно; новые сообщения и звонки требуют интернета.</p>
  <button class="primary" type="button" data-save>Сохранить настройку</button>
  <button class="secondary" type="button" data-prepare>Подготовить сейчас</button>
  <p data-status role="status">Подготовка без интернета не выполняется. Вложение доступно офлайн только после сохранения на этом устройстве.</p>
  <button type="button" data-close aria-label="Закрыть">Закрыть</button>
</dialog>`;

/**
 * Gives a text in each case, also when the estimate fails. A usage of 157,286,400 bytes counts as
 * 150 МБ, since the divisor is 1,048,576.
 */
async function usageText(estimate: () => Promise<StorageEstimate | undefined>): Promise<string> {
  try {
    const usage = (await estimate())?.usage;
    if (usage === undefined || !Number.isFinite(usage))
      return "Устройство не предоставило оценку объёма. Автоматическая загрузка новых вложений будет отложена.";
    return `Данные QUILBA на устройстве: примерно ${decimal(usage / 1_048_576)} МБ. Это оценка хранилища приложения.`;
  } catch (error) {
    reportFault(error);
    return "Оценка объёма недоступна.";
  }
}

export interface StorageSettingsOptions {
  events?: Window;
  storage?: typeof offlineStore;
  manager?: StorageManager | undefined;
  estimate?: () => Promise<StorageEstimate | undefined>;
  /** Whether the dialog can delete copies. False in the review build. */
  hasCleanup?: boolean;
}

/** Opens the dialog. Answers null when no account uses the device. */
export async function openStorageSettings({
  events = window,
  storage = offlineStore,
  manager = navigator.storage,
  estimate = async () => manager?.estimate(),
  hasCleanup = true,
}: StorageSettingsOptions = {}): Promise<HTMLDialogElement | null> {
  // A failed read counts as having no account, so the caller gets null instead of an error.
  const { owner, epoch, mode } = await offlineMediaMode(storage).catch(() => ({ owner: null, epoch: 0, mode: null }));
  // Asked after the wait, so that a dialog opened in the meantime is found, too.
  if (!owner || !mode || document.querySelector("dialog.storage")) return null;
  const identity: OfflineIdentity = { owner, epoch };
  const dialog = openDialog(dialogMarkup(mode));
  const life = createLifetime();
  life.listen(dialog, "close", life.end);
  const part = partsOf(dialog);
  const persist = part<HTMLButtonElement>("[data-persist]");

  /** Whether the dialog is open, and its account still in use. */
  const isCurrent = async () => !life.ended && (await isCurrentIdentity(storage, identity)) && !life.ended;

  // For texts that are ready only after a wait: they are dropped when the dialog has closed or the
  // account has changed.
  async function say(place: string, text: string): Promise<void> {
    if (await isCurrent()) part(place).textContent = text;
  }

  // With `request` false it only shows the state; the button passes true to ask for lasting
  // storage. The button stays disabled during the wait, which prevents a second request.
  // Afterwards it can be pressed only for "temporary" and disappears for "persistent"; in other
  // states it is visible but disabled.
  async function showDurability(request: boolean): Promise<void> {
    persist.disabled = true;
    const durability = await storageDurability(manager, { request });
    if (!(await isCurrent())) return;
    part("[data-durability]").textContent = storageDurabilityText[durability];
    persist.disabled = durability !== "temporary";
    persist.hidden = durability === "persistent";
  }

  const showUsage = async () => say("[data-usage]", await usageText(estimate));

  // Events for another account, or without an owner, are ignored.
  life.listen(events, "quilba-offline-progress", ({ detail }) => {
    if (detail.owner === owner) void say("[data-status]", preparationText(detail));
    // the downloaded files take space
    if (detail.owner === owner && "complete" in detail) void showUsage();
  });
  persist.onclick = async () => {
    if (await isCurrent()) await showDurability(true);
  };
  part("[data-save]").onclick = async () => {
    if (!(await isCurrent())) return;
    // `saveOfflineMediaMode` checks the chosen value and the account itself. Its refusal becomes
    // the status text through `messageOf`, so the click handler doesn't fail.
    const text = await saveOfflineMediaMode(part<HTMLSelectElement>("select").value, identity, storage).then(
      () => "Настройка сохранена. Существующие файлы и черновики остаются на устройстве.",
      messageOf,
    );
    await say("[data-status]", text);
  };
  part("[data-prepare]").onclick = async () => {
    if (!(await isCurrent())) return;
    part("[data-status]").textContent = "Запрашиваем подготовку…";
    // Only asks for the run. What becomes of it arrives through the progress listener above, which
    // replaces the waiting text.
    announce(events, "quilba-offline-prepare", { owner });
  };
  // Deleting copies changes the usage, so it is measured again.
  if (hasCleanup) mountChatCacheSettings({ root: dialog, identity, storage, isCurrent, onCleared: showUsage });
  void showDurability(false);
  void showUsage();
  return dialog;
}

export const openSection = () => ({
  actions: {
    async offlineStorage() {
      await openStorageSettings();
    },
  },
});
