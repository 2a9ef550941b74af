/*
 * Opens texts on the device that the present PIN can't open. An archived copy is only shown for
 * reading and leaves the current draft alone, while a local draft is closed anew under the present
 * protection and becomes the draft of the opening. Both screens ask for the earlier PIN, and their
 * back buttons enter the section again with the present one.
 */
import { shortDateTime } from "../kit/formats";
import { fill, html, type Markup } from "../kit/html";
import type { DatingFields } from "../model/dating-fields";
import type { DatingOpening } from "./dating-opening";
import { backButton, pinField } from "./dating-parts";

/** Texts that an earlier PIN closes: archived copies to read, and a draft to take over under the present protection. */

const preview = ({ name, about, country, city }: DatingFields): Markup =>
  html`<label>Старая копия · можно выделить и скопировать текст<textarea readonly rows="8" autocomplete="off">${[name, about, country, city].filter(Boolean).join("\n")}</textarea></label>
    <p class="hint">Текущий черновик сохранён отдельно.</p>`;

export async function showRetainedCopies(opening: DatingOpening): Promise<void> {
  const { app, drafts, owner, retainedEntries } = opening;
  // What is typed in the profile goes through the copy first, because the next screen replaces its
  // form.
  await opening.copy.flush();
  const copies = retainedEntries.map(
    ({ id, saved }, index) => html`<option value="${id}">Копия ${index + 1} · ${shortDateTime(saved)}</option>`,
  );
  const view = opening.show(
    html`<p>Эти зашифрованные копии сохранены при смене PIN. Для чтения нужен код, которым была закрыта конкретная копия. Текущий черновик не заменяется.</p>
      <form id="datingRetainedForm" data-draft>
        <label>Копия<select name="copy" autocomplete="off">${copies}</select></label>
        ${pinField("pin", "Прежний PIN")}
        <p class="form-error" role="alert"></p>
        <button type="submit">Открыть сохранённую копию</button></form>
      <div id="datingRetainedPreview"></div>
      ${backButton("datingRetainedBack", "Назад к текущему черновику")}`,
    { datingRetainedBack: () => opening.enter(opening.pin) },
  );
  if (!view.isCurrent()) return;
  opening.formRun("#datingRetainedForm", async ({ copy, pin }, form) => {
    const { value } = await drafts.readRetained(owner, String(copy), String(pin));
    // The page may have been hidden or left while the copy was being opened; with a PIN on the
    // section, its text must not appear then.
    if (!value || !view.isCurrent() || (opening.protectedMode && document.hidden)) return;
    // Takes the typed PIN off the screen once the copy is open; a wrong one throws earlier and
    // leaves the form as it is.
    form.reset();
    const place = app.main.querySelector("#datingRetainedPreview");
    if (place) fill(place, preview(value));
  });
}

export function showLocalRecovery(opening: DatingOpening): void {
  const { drafts, owner } = opening;
  // The recovered text takes the place of `opening.draft`, so a typed text that the server lacks
  // would be lost.
  if (opening.localChanged)
    throw new Error("Сначала сохраните текущий текст на сервер, затем откройте прежнюю локальную копию.");
  const view = opening.show(
    html`<p>Локальная копия остаётся на устройстве. Введите её прежний PIN, чтобы перенести сохранённый текст под текущую защиту раздела.</p>
      <form id="datingLocalRecovery" data-draft>
        ${pinField("pin", "Прежний PIN")}
        <p class="form-error" role="alert"></p>
        <button type="submit">Восстановить локальную копию</button></form>
      ${backButton("datingRecoveryBack", "Назад к анкете")}`,
    { datingRecoveryBack: () => opening.enter(opening.pin) },
  );
  if (!view.isCurrent()) return;
  opening.formRun("#datingLocalRecovery", async ({ pin: former }) => {
    if (opening.offlineMode || !view.isCurrent()) return;
    // Read at the press and not when the form was drawn, so that the text goes under the
    // protection of this moment. With a former PIN 2714 and a present 1111, the draft is opened
    // with 2714 and closed with 1111; without protection the new PIN is null.
    const { pin, protectedMode } = opening;
    // Lets the server check the present PIN. The profile in its answer is dropped, since the text
    // of the device is the one wanted here.
    const verify = async () => {
      await opening.request({ action: "open", pin });
      return { ok: true };
    };
    // unconfirmed, so that this text is shown and not the server's, which may be newer
    const record = await drafts.finishProtectionChange(owner, String(former), protectedMode ? pin : null, verify, {
      confirmed: false,
      shown: null,
    });
    if (!view.isCurrent()) return;
    // Record, error and draft are set before entering, so that the section opens with the
    // recovered text and no longer reports the local copy as unavailable.
    opening.localRecord = record;
    opening.localError = "";
    opening.draft = record.value;
    await opening.enter(pin);
  });
}
