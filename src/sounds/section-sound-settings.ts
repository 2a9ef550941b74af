/*
 * Builds the dialog for the sounds of the signed-in account and connects its controls to the
 * engine of the chosen section. Opening it hands the account to the manager and builds a dialog
 * bound to that account, or focuses the one still open. Choosing a section ends the old panel and
 * binds a new one to another engine. Before a control acts, the dialog compares the current
 * account with its own and closes itself if they differ.
 */
import { openDialog } from "../kit/dialogs";
import { elementOf, html } from "../kit/html";
import { createAccountSounds } from "./account-sounds";
import { appendMelodySettings } from "./melody-settings";
import { bindSoundControls } from "./sound-controls";
import { type SoundSection, soundSectionLabels, soundSections } from "./sound-sections";

export interface SectionSoundSettingsOptions {
  events?: Window;
  getOwner: () => string | null;
}

const nativeChoices = html`<p>Звонок при закрытом приложении и на заблокированном экране. Выберите мелодию в настройках Android; там доступны мелодии телефона.</p>
  <button class="choice" type="button" data-icon="call" data-native-sound="calls">Выбрать мелодию входящего звонка Android</button>
  <button class="choice" type="button" data-icon="chats" data-native-sound="messages">Выбрать звук сообщений Android</button>`;

const panelOf = (isNative: boolean) => html`<div>${isNative && nativeChoices}
  <label><input type="checkbox" data-enabled>Звук включён</label>
  <label>Громкость сообщений<input type="range" min="0" max="100" step="5" data-volume="message"></label>
  <label>Громкость звонков<input type="range" min="0" max="100" step="5" data-volume="call"></label>
  <div class="actions"><button class="choice" type="button" data-icon="play" data-preview="message">Послушать: Сообщение</button><button class="choice" type="button" data-icon="play" data-preview="audio">Послушать: Аудиозвонок</button><button class="choice" type="button" data-icon="play" data-preview="video">Послушать: Видеозвонок</button></div></div>`;

/**
 * The empty div is a placeholder that drawSection replaces. It must stay a direct child of the
 * dialog, because build finds it by that.
 */
const dialogOf = (
  isNative: boolean,
) => html`<dialog class="sheet section-sounds" aria-label="Мелодии звонков и сообщений">
  <h2>Мелодии звонков и сообщений</h2>
  <label>Раздел <select aria-label="Раздел уведомлений">${soundSections.map((section) => html`<option value="${section}">${soundSectionLabels[section]}</option>`)}</select></label>
  <div></div>
  <p>${
    isNative
      ? "Для закрытого приложения и заблокированного экрана выберите системную мелодию Android кнопками сверху. Мелодии внутри открытого QUILBA настраиваются отдельно ниже."
      : "Эти мелодии звучат в открытом QUILBA. Настройка звонка на заблокированном экране здесь недоступна."
  }</p>
  <button type="button" data-close aria-label="Закрыть">Закрыть</button></dialog>`;

/** The sounds of the signed-in account, and the dialog in which the user chooses them. */
export function createSectionSoundSettings({ events = window, getOwner }: SectionSoundSettingsOptions) {
  const manager = createAccountSounds(events);
  let shown: HTMLDialogElement | null = null;

  function build(owner: string): HTMLDialogElement {
    const bridge = events.QuilbaDevice;
    // The bridge may be absent or lack this method, so the method itself is tested. Otherwise the
    // Android buttons are left out.
    const isNative = typeof bridge?.openSectionNotificationSettings === "function";
    const dialog = openDialog(dialogOf(isNative));
    const choice = dialog.querySelector("select") as HTMLSelectElement;
    let panel = dialog.querySelector(":scope > div") as HTMLElement;

    function endPanel(): void {
      // Tells whatever listens on the panel that it ends. The event doesn't bubble; if it did, it
      // would reach the dialog's own "close" listener, which calls this function again.
      panel.dispatchEvent(new Event("close"));
      manager.stopPreviews();
    }

    function drawSection(): void {
      // Has to come before the replacement, while `panel` still names the old element. On the
      // first run that is the empty placeholder.
      endPanel();
      const section = choice.value as SoundSection;
      const engine = manager.forSection(section);
      const next = elementOf(panelOf(isNative));
      panel.replaceWith(next);
      panel = next;
      bindSoundControls(panel, engine);
      // Compares with the account for which the dialog was built, so work that finishes after a
      // change of account can tell that it is outdated.
      appendMelodySettings(panel, engine, { isActive: () => getOwner() === owner });
      for (const button of panel.querySelectorAll<HTMLElement>("[data-native-sound]"))
        button.onclick = () => {
          manager.stopPreviews();
          bridge?.openSectionNotificationSettings?.(section, button.dataset.nativeSound as "calls" | "messages");
        };
    }

    // runs before any control, because the account may have changed since the dialog was opened
    for (const type of ["click", "input", "change"])
      dialog.addEventListener(
        type,
        (event) => {
          if (getOwner() === owner) return;
          event.preventDefault();
          // The listener sits on the dialog in the capture phase, so stopping here keeps the event
          // from the controls inside. A click on the sound switch, for example, is also undone by
          // preventDefault.
          event.stopImmediatePropagation();
          manager.setOwner(null);
          dialog.close();
        },
        { capture: true },
      );
    dialog.addEventListener("close", endPanel);
    choice.onchange = drawSection;
    drawSection();
    return dialog;
  }

  events.addEventListener("pagehide", () => shown?.close());

  return {
    manager,

    open(): HTMLDialogElement {
      const owner = getOwner();
      if (!owner) throw new Error("Сначала войдите в QUILBA");
      manager.setOwner(owner);
      // A closed dialog stays in `shown`, so its `open` property decides whether it is reused or a
      // new one is built.
      if (shown?.open) shown.focus();
      else shown = build(owner);
      return shown;
    },
  };
}
