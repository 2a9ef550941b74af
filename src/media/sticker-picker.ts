/*
 * Shows a dialog with tabs of emojis, ready-made stickers and, given a library, the user's own.
 * One click listener serves the tabs and tiles, and picks the action by the data attributes of the
 * pressed button. An emoji closes the dialog and goes straight to the caller, while stickers of
 * every source pass through one function that obtains the file, stores it if it is new, and offers
 * it. Loading and making take time, so after waiting the code looks again whether the dialog or
 * the tab is still the current one.
 */
import { onFileChosen } from "../kit/chosen-file";
import { ask, openDialog } from "../kit/dialogs";
import { fill, html, type Markup } from "../kit/html";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { partsOf } from "../kit/parts";
import { messageOf } from "../kit/records";
import { makeMoodSticker, makePhotoSticker, stickerMoods } from "./sticker-drawing";

/** The collection of the account that has opened the picker. */
export interface OwnStickers {
  save(file: File): Promise<unknown>;
  entries(): Promise<{ id: string; file: File }[]>;
  read(id: string): Promise<File | null>;
  remove(id: string): Promise<void>;
}

export interface StickerPickerOptions {
  /** Whether the chosen sticker can still be used. */
  isCurrent?: () => boolean;
  /** Answers false when the sticker wasn't taken. */
  onFile: (sticker: File) => Promise<boolean>;
  onEmoji: (emoji: string) => void;
  onClose?: () => void;
  /** Without a library, new stickers aren't stored. */
  library?: OwnStickers;
}

const emojis = ["😊", "❤️", "👍", "🎉", "🌸", "🐱", "☀️", "🤗", "😂", "🙏", "✨", "🌙"];

const emojiTiles = html`${emojis.map((emoji) => html`<button type="button" data-emoji="${emoji}">${emoji}</button>`)}`;

/**
 * The position in the list becomes the number that the click listener passes to makeMoodSticker.
 */
const moodTiles = html`${stickerMoods.map(
  ({ emoji, label, colour }, index) =>
    html`<button type="button" data-mood="${index}" style="background:${colour}"><b>${emoji}</b> ${label}</button>`,
)}`;

const ownTile = (id: string, url: string): Markup =>
  html`<div><button type="button" data-own="${id}" aria-label="Выбрать"><img src="${url}" alt="Сохранённый стикер"></button><button class="icon-only" type="button" data-drop="${id}" data-icon="trash">Удалить</button></div>`;

const dialogMarkup = (hasLibrary: boolean): Markup => html`<dialog class="sheet stickers" aria-label="Эмодзи и стикеры">
  <h2>Эмодзи и стикеры</h2>
  <div class="tabs"><button type="button" data-tab="emoji">Эмодзи</button><button type="button" data-tab="moods">Стикеры</button>${
    hasLibrary && html`<button type="button" data-tab="own">Мои</button>`
  }</div>
  <div class="sticker-grid"></div>
  <button class="secondary" type="button" data-photo data-icon="photo">Создать из фото</button>
  <input type="file" accept="image/jpeg,image/png,image/webp" hidden>
  <p class="hint">Стикер прикрепится к черновику. Для отправки нажмите стрелку в чате.</p>
  <p role="status"></p>
  <button type="button" data-close aria-label="Закрыть">Закрыть</button>
</dialog>`;

/**
 * Lets the user choose an emoji for the text or a sticker for the message. Null when the screen has changed
 * meanwhile.
 */
export function openStickerPicker({
  isCurrent = () => true,
  onFile,
  onEmoji,
  onClose,
  library,
}: StickerPickerOptions): HTMLDialogElement | null {
  if (!isCurrent()) return null;
  const dialog = openDialog(dialogMarkup(library !== undefined));
  const part = partsOf(dialog);
  const [grid, photo] = [part(".sticker-grid"), part<HTMLInputElement>("input")];
  // A wait may outlast the dialog or the conversation, so this is asked again before a result is
  // used.
  const isOpen = () => dialog.open && isCurrent();
  /** Ends when another tab is shown, and releases its pictures. */
  let view = createLifetime();
  // Set while a sticker is made, stored and handed over, so a second click can't attach another.
  let isTaking = false;

  const showStatus = (text: string) => {
    part("[role=status]").textContent = text;
  };

  /** Hands a sticker over. A new one is stored first. */
  async function handOver(make: () => Promise<File | null>, isNew = false): Promise<void> {
    if (isTaking || !isOpen()) return;
    isTaking = true;
    showStatus("Подготавливаем стикер…");
    try {
      const sticker = await make();
      if (!sticker) throw new Error("Стикер не найден");
      // A failed save goes to the catch below, so a sticker that couldn't be stored isn't handed
      // over either. Without a library this step stores nothing.
      if (isNew && isOpen()) await library?.save(sticker);
      if (!isOpen()) return;
      // A refusal keeps the dialog open for another try.
      if (await onFile(sticker)) dialog.close();
      else showStatus("Вложение не выбрано. Проверьте черновик и повторите.");
    } catch (error) {
      showStatus(messageOf(error));
    } finally {
      isTaking = false;
    }
  }

  async function showOwn(life: Lifetime): Promise<void> {
    showStatus("Загружаем коллекцию…");
    const stickers = (await library?.entries()) ?? [];
    // Another tab may have been opened during the loading; stopping here leaves its tiles and its
    // status alone.
    if (life.ended) return;
    const hint = "До 30 стикеров. Коллекция хранится на этом устройстве.";
    showStatus(stickers.length > 0 ? hint : "Сохранённых стикеров пока нет.");
    const tiles = stickers.map(({ id, file }) => {
      const url = URL.createObjectURL(file);
      // An object URL holds its file in memory until it is revoked, so it lives just as long as
      // the tab.
      life.own(() => URL.revokeObjectURL(url));
      return ownTile(id, url);
    });
    fill(grid, html`${tiles.length > 0 ? tiles : html`<span class="empty"></span>`}`);
  }

  async function showTab(tab: string): Promise<void> {
    view.end();
    view = createLifetime();
    // The variable may be replaced during the wait below; this constant stays with the tab that
    // this call shows.
    const shown = view;
    for (const button of dialog.querySelectorAll<HTMLElement>("[data-tab]"))
      button.ariaCurrent = button.dataset.tab === tab ? "true" : null;
    showStatus("");
    // The user's own tab starts empty and is filled once the collection has loaded.
    fill(grid, tab === "emoji" ? emojiTiles : tab === "moods" ? moodTiles : html``);
    try {
      if (tab === "own") await showOwn(shown);
    } catch (error) {
      if (!shown.ended) showStatus(messageOf(error));
    }
  }

  async function remove(id: string): Promise<void> {
    const text = "Удалить стикер из коллекции на этом устройстве?";
    if (!(await ask({ title: "Удалить стикер", text, yes: "Удалить", isHarmful: true })) || !isOpen()) return;
    try {
      await library?.remove(id);
      // Pressing the tab loads the collection anew, which also releases the old pictures.
      part("[data-tab=own]").click();
    } catch (error) {
      showStatus(messageOf(error));
    }
  }

  function insert(emoji: string): void {
    if (!isOpen()) return;
    // a closing dialog returns the focus, so the text field is focused only after that
    dialog.close();
    onEmoji(emoji);
  }

  dialog.addEventListener("click", ({ target }) => {
    // The click may land on the picture or the text inside a button. Listening on the dialog also
    // covers tiles that are put in later.
    const button = target instanceof Element ? target.closest("button") : null;
    const { tab, emoji, mood, own, drop } = button?.dataset ?? {};
    if (tab) void showTab(tab);
    else if (emoji) insert(emoji);
    else if (mood) void handOver(() => makeMoodSticker(Number(mood)));
    else if (own) void handOver(async () => (await library?.read(own)) ?? null);
    else if (drop) void remove(drop);
  });
  part("[data-photo]").onclick = () => {
    if (!isTaking && isOpen()) photo.click();
  };
  // A photo sticker is the one kind marked as new, and so the one kind that is stored.
  onFileChosen(photo, (file) => handOver(() => makePhotoSticker(file), true));
  // Ending the view here releases the pictures if the user's own tab was the last one shown.
  dialog.addEventListener("close", () => {
    view.end();
    onClose?.();
  });
  void showTab("moods");
  return dialog;
}
