/*
 * Adds a fieldset in which the user picks a built-in melody or an audio file of his own for each
 * kind of sound. Every action goes through runAction, which locks the controls, waits for the
 * engine, shows the resulting text and draws the controls again from the engine's state. The last
 * tone read from the store is kept for each kind, because its revision goes along with the next
 * save or removal. Closing the container aborts file work and stops further drawing.
 */
import { elementOf, html } from "../kit/html";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { partsOf } from "../kit/parts";
import { messageOf } from "../kit/records";
import { type MelodyId, type MelodyKind, melodyKinds, melodyOptions } from "./notification-melodies";
import type { SoundEngine } from "./notification-sounds";
import { inspectNotificationTone } from "./notification-tone-file";
import type { StoredTone } from "./notification-tone-store";

export interface MelodySettingsOptions {
  /** Whether the account to which the settings belong is still signed in. */
  isActive?: () => boolean;
}

const titles: Record<MelodyKind, string> = { message: "Сообщения", audio: "Аудиозвонок", video: "Видеозвонок" };

/**
 * The order of the elements matters: bindMelody takes the first button as the one that chooses a
 * file, and the button directly after it as the one that removes it.
 */
const melodyFields = (
  title: string,
) => html`<div class="tone"><label>${title}<select aria-label="Мелодия: ${title}"></select></label>
  <button class="text-button" type="button">Выбрать свой файл</button><button class="text-button" type="button">Убрать свой файл</button>
  <input type="file" accept="audio/*" aria-label="Свой файл: ${title}" hidden><p role="status"></p></div>`;

/**
 * Connects the controls for the melody of one kind. They are disabled during an action, because a file may take a
 * while.
 */
function bindMelody(fields: HTMLElement, kind: MelodyKind, engine: SoundEngine, life: Lifetime, isLive: () => boolean) {
  const find = partsOf(fields);
  const choice = find<HTMLSelectElement>("select");
  const choose = find<HTMLButtonElement>("button");
  const remove = find<HTMLButtonElement>("button + button");
  const input = find<HTMLInputElement>("input");
  const status = find("[role=status]");
  const ending = new AbortController();
  const { signal } = ending;
  // Closing the settings thereby cancels a file that is still being checked or saved.
  life.own(() => ending.abort());
  /** Undefined when the stored tone couldn't be read. Then it can't be replaced either. */
  let tone: StoredTone | null | undefined;

  function drawChoice(isBusy: boolean): void {
    const melody = engine.getMelody(kind);
    const isStored = Boolean(tone?.blob);
    choice.replaceChildren(...melodyOptions.map(({ id, title }) => new Option(title, id)));
    // A chosen file that is missing still needs an entry, or the select would show nothing. It is
    // disabled, so it can be seen but not picked.
    if (isStored || melody === "custom") {
      const own = new Option(isStored ? `Свой файл: ${tone?.name}` : "Свой файл недоступен", "custom");
      own.disabled = !isStored;
      choice.append(own);
    }
    choice.value = melody;
    choice.disabled = isBusy;
    // Null means that the store was read and held nothing, so a file may be chosen; undefined
    // keeps the button locked.
    choose.disabled = isBusy || tone === undefined;
    remove.disabled = isBusy || !isStored;
  }

  /** Runs an action and shows the text that it returns. */
  async function runAction(work: () => Promise<string>): Promise<void> {
    // Must be read before the controls are disabled, since that can take the focus away.
    const { activeElement: focused } = document;
    drawChoice(true);
    // A failure becomes the text of its error and is shown in the same place as a success.
    const text = await work().catch(messageOf);
    // The container may have closed, or the account changed, while the work ran; then nothing more
    // is drawn.
    if (!isLive()) return;
    status.textContent = text;
    // Reads the melody from the engine again, so after a failed action the select returns to what
    // is really in use.
    drawChoice(false);
    // disabling an element removes the focus, so it is restored unless the user has moved on
    const { activeElement: current, body } = document;
    const isLost = current === focused || current === body;
    if (!isLost || !(focused instanceof HTMLElement) || !fields.contains(focused)) return;
    // The button that was pressed may stay disabled, as the one for removal does once the file is
    // gone; the select then takes the focus.
    (focused.matches(":disabled") ? choice : focused).focus();
  }

  choice.onchange = () => {
    // Read before runAction, which redraws the select at once and sets it back to the engine's
    // current melody.
    const id = choice.value as MelodyId;
    return runAction(async () => {
      if (id === "custom") {
        tone = await engine.useCustomTone(kind, { signal });
        return "Выбран свой файл на этом устройстве";
      }
      engine.setMelody(kind, id);
      return "Выбрана встроенная мелодия";
    });
  };
  choose.onclick = () => input.click();
  input.onchange = () => {
    // There is no file when the selection was emptied.
    const [file] = input.files ?? [];
    if (!file) return;
    status.textContent = "Проверяем аудиофайл…";
    return runAction(async () => {
      try {
        const candidate = await inspectNotificationTone(file, { signal });
        await engine.saveCustomTone(kind, candidate, tone?.revision ?? null, { signal });
        // Read again to have the new revision, without which the next save or removal would pass
        // on the old one.
        tone = await engine.readCustomTone(kind);
        return `Сохранён свой файл: ${tone?.name}`;
      } finally {
        // allows the same file to be chosen again
        input.value = "";
      }
    });
  };
  remove.onclick = () =>
    runAction(async () => {
      // Keeps what the engine returns, so that a later save starts from the revision after the
      // removal.
      tone = await engine.clearCustomTone(kind, tone?.revision ?? null);
      return "Свой файл убран. Выбрана классическая мелодия.";
    });

  // The first run reads the stored tone; until it succeeds, choosing a file stays locked, while
  // built-in melodies can be picked as soon as it has finished, even after a failure.
  void runAction(async () => {
    tone = await engine.readCustomTone(kind);
    return tone?.blob ? `На устройстве: ${tone.name}` : "";
  });
}

/** Inserts the choice of melodies above the preview buttons. It works until the container closes. */
export function appendMelodySettings(
  container: HTMLElement,
  engine: SoundEngine,
  { isActive = () => true }: MelodySettingsOptions = {},
): HTMLElement {
  const fieldset = elementOf(html`<fieldset><legend>Мелодии в открытом QUILBA</legend>
    ${melodyKinds.map((kind) => melodyFields(titles[kind]))}
    <p class="hint">Свой файл сохраняется только на этом устройстве. До 8 МБ и 60 секунд.</p></fieldset>`);
  // Without such a block the query gives null, and the fieldset is appended at the end.
  container.insertBefore(fieldset, container.querySelector(":scope > .actions"));
  const life = createLifetime();
  life.listen(container, "close", life.end);
  // Asked after each action: the container must not have closed or left the page, and the account
  // must still be active.
  const isLive = () => !life.ended && container.isConnected && isActive();
  fieldset.querySelectorAll<HTMLElement>(".tone").forEach((fields, index) => {
    // The blocks were created from melodyKinds in the same order, so a block's position gives its
    // kind.
    const kind = melodyKinds[index];
    if (kind) bindMelody(fields, kind, engine, life, isLive);
  });
  return fieldset;
}
