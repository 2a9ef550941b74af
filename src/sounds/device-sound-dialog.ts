/*
 * Opens a dialog with the switch, volumes, previews and melodies of one sound engine. The markup
 * comes first, then bindSoundControls connects the fixed controls and appendMelodySettings adds
 * its own. Closing the dialog ends both the preview and the melody settings.
 */
import { openDialog } from "../kit/dialogs";
import { html } from "../kit/html";
import { appendMelodySettings } from "./melody-settings";
import type { SoundEngine } from "./notification-sounds";
import { bindSoundControls } from "./sound-controls";

/** The sound settings of the whole device, for pages without settings for each account. */
export function openDeviceSounds(engine: SoundEngine): HTMLDialogElement {
  // The block with the class "actions" has to stay a direct child of the dialog: the melody
  // settings are inserted before it, and would land at the very end, below the closing button, if
  // it were nested deeper.
  const dialog = openDialog(html`<dialog class="sheet section-sounds" aria-label="Звуки QUILBA">
    <h2>Звуки QUILBA</h2>
    <p>Мелодии сообщений, аудио- и видеозвонков. Громкость телефона и режим «Не беспокоить» настраиваются отдельно.</p>
    <label><input type="checkbox" data-enabled>Звук уведомлений</label>
    <label>Сообщения<input type="range" min="0" max="100" step="5" data-volume="message" aria-label="Громкость сообщений"></label>
    <label>Звонки<input type="range" min="0" max="100" step="5" data-volume="call" aria-label="Громкость звонков"></label>
    <div class="actions"><button class="choice" type="button" data-icon="play" data-preview="message">Послушать сообщение</button><button class="choice" type="button" data-icon="play" data-preview="audio">Послушать аудиозвонок</button><button class="choice" type="button" data-icon="play" data-preview="video">Послушать видеозвонок</button></div>
    <p>В открытом приложении звук включается после первого нажатия. Звук при заблокированном экране отдельно требует системных уведомлений.</p>
    <button type="button" data-close aria-label="Закрыть">Закрыть</button></dialog>`);
  bindSoundControls(dialog, engine);
  appendMelodySettings(dialog, engine);
  // The close event also comes when the dialog is left with Escape, so a preview doesn't play on
  // after it.
  dialog.addEventListener("close", () => engine.stopPreview());
  return dialog;
}
