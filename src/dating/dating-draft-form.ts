/*
 * Draws the screen of an opened draft and connects its form and buttons with the work behind them.
 * The markup follows the state of the opening, and the handlers are matched to the buttons by
 * their ids. Typing goes to the device through `copy.persist`, while submitting goes through
 * `copy.saveCurrent`, which also turns to the server unless the opening is offline. The form has
 * to be on the screen before it is filled and listened to, since the copy looks it up there.
 */
import { ask } from "../kit/dialogs";
import { unheard } from "../kit/faults";
import { html, type Markup } from "../kit/html";
import { type DatingFields, datingFieldLengths as longest } from "../model/dating-fields";
import { bindTerritory } from "../territory/territory";
import { readDatingFields } from "./dating-draft-records";
import type { DatingOpening } from "./dating-opening";
import { addPin, changeOnServer, disablePin, needServer } from "./dating-protection";
import { showLocalRecovery, showRetainedCopies } from "./dating-recovery";
import { lock, reconnect, reconnectButton } from "./dating-unlock";

/** The screen behind the PIN: the four texts of the draft, and all that can be done with it. */

function localStatus({ localError, offlineMode }: DatingOpening, isDifferent: boolean): Markup {
  // The order is the rank: an error of the local copy hides the offline notice, and that hides the
  // notice of a different text. Offline with a different text therefore reads as offline.
  const [text, state] = localError
    ? [`Локальная копия сохранена, но пока недоступна: ${localError}`, "conflict"]
    : offlineMode
      ? ["Работа без интернета. Изменения сохраняются на устройстве.", "pending"]
      : isDifferent
        ? [
            "Восстановлена локальная копия. Серверная версия отличается; сохранение на сервер — только по вашей кнопке.",
            "pending",
          ]
        : ["Черновик сохраняется на устройстве.", "saved"];
  // The copy finds this line by its id and overwrites text and state after a save, so both have to
  // stay in step with `showStatus`.
  return html`<p id="datingLocalStatus" class="state" data-state="${state}" role="status">${text}</p>`;
}

const choice = (id: string, icon: string, label: string): Markup =>
  html`<button id="${id}" class="choice" data-icon="${icon}" type="button">${label}</button>`;

/**
 * The field names must be the keys of `DatingFields`: the copy reads and fills the form by them,
 * and a field with another name would be left out of the saved text. The lengths are those that
 * `checkFields` enforces before sealing. The fieldset is what `showDraft` hands to the territory
 * helper.
 */
const draftForm = ({ name, about, country, city }: DatingFields): Markup => html`<form id="datingDraft" data-draft>
  <label>Отдельное имя / псевдоним<input name="name" maxlength="${longest.name}" autocomplete="off" value="${name}"></label>
  <label>О себе<textarea name="about" maxlength="${longest.about}" rows="5" autocomplete="off">${about}</textarea></label>
  <fieldset><div class="halves"><label>Страна<input name="country" maxlength="${longest.country}" autocomplete="off" value="${country}"></label><label>Город<input name="city" maxlength="${longest.city}" autocomplete="off" value="${city}"></label></div></fieldset>
  <p class="form-error" role="alert"></p>
  <button type="submit">Сохранить закрытый черновик</button></form>`;

function draftScreen(opening: DatingOpening, fields: DatingFields, isDifferent: boolean): Markup {
  // With a PIN there are buttons to lock and to switch it off, without one a button to set it.
  // Recovery is offered for a local error while not offline. Ids here must match the handlers in
  // `showDraft`.
  const { protectedMode, offlineMode, localError, retainedEntries } = opening;
  return html`
    <div class="private-tools">
      ${reconnectButton(opening)}
      ${
        protectedMode
          ? html`<button id="datingLock" class="icon-only" data-icon="lock" type="button" title="Заблокировать раздел">🔒 Заблокировать раздел</button>
            ${choice("datingDisablePin", "lock-open", "Отключить PIN")}`
          : choice("datingAddPin", "lock", "Включить PIN")
      }</div>
    ${localStatus(opening, isDifferent)}
    ${retainedEntries.length > 0 && choice("datingRetained", "archive", `Сохранённые копии прежних PIN (${retainedEntries.length})`)}
    ${localError && !offlineMode && choice("datingRecover", "key", "Открыть локальную копию прежним PIN")}
    <p class="banner">Черновик виден только вам. Публикация, фото и поиск знакомств пока не подключены.</p>
    ${draftForm(fields)}
    <button id="datingDelete" class="choice danger" data-icon="trash" type="button">Удалить анкету знакомств</button>`;
}

async function saveDraft(opening: DatingOpening): Promise<void> {
  await opening.copy.saveCurrent();
  // The mode is read after the save, because `saveCurrent` may have gone offline on the way. If it
  // throws, no success is announced.
  opening.app.notice(
    opening.offlineMode
      ? "Черновик сохранён на устройстве. Отправка на сервер доступна после подключения."
      : "Черновик сохранён. Он не опубликован.",
  );
}

async function deleteProfile(opening: DatingOpening): Promise<void> {
  // The PIN is taken before the question is asked, so the request doesn't depend on what the
  // opening holds by the time of the answer.
  const { copy, drafts, owner, pin } = opening;
  const view = opening.takeView();
  const isAgreed = await ask({
    title: "Удалить отдельную анкету знакомств?",
    text: "Основной профиль останется.",
    yes: "Удалить",
    isHarmful: true,
    isCurrent: view.isCurrent,
  });
  if (!isAgreed) return;
  needServer(opening, "Для удаления анкеты подключитесь к интернету");
  // A save still running would meet the deletion halfway. Its failure is swallowed here and
  // doesn't stop the deletion.
  await copy.settle();
  // Handed over unsent: `deleteWithServer` gets the request as its confirmation, and an answer
  // counts when its `ok` is true.
  const commit = () => opening.request({ action: "delete", pin });
  const text = "Нет подтверждения, что анкета знакомств удалена.";
  if (await changeOnServer(opening, text, () => drafts.deleteWithServer(owner, commit))) await opening.reopen();
}

/** `isDifferent`: the server has another text. */
export function showDraft(opening: DatingOpening, fields: DatingFields, isDifferent: boolean): void {
  const { app, copy, formRun } = opening;
  // fields that are filled after they were drawn count as edited: so the return of the network doesn't lock a form that
  // is being read
  const drawn = opening.protectedMode ? readDatingFields(null) : fields;
  opening.show(draftScreen(opening, drawn, isDifferent), {
    datingReconnect: () => reconnect(opening),
    datingLock: () => lock(opening),
    datingDisablePin: () => disablePin(opening),
    datingAddPin: () => addPin(opening),
    datingRetained: () => showRetainedCopies(opening),
    datingRecover: () => showLocalRecovery(opening),
    datingDelete: () => deleteProfile(opening),
  });
  const form = app.main.querySelector<HTMLFormElement>("#datingDraft");
  if (!form) return;
  // Has to follow `show`, as it looks for the form on the screen. Setting values from code fires
  // no input event, so this neither marks the text as changed nor saves it.
  copy.fillForm(fields);
  formRun("#datingDraft", () => saveDraft(opening));
  // the draft leaves out the point: it only helps to find the town
  bindTerritory(form.querySelector("fieldset") as HTMLElement);
  form.addEventListener("input", () => {
    // Set before the save is tried: `flush` needs it to hold back a text that couldn't be stored
    // on the device.
    opening.localChanged = true;
    const text = copy.readForm();
    // the status line shows a failure
    if (text) copy.persist(text).catch(unheard);
  });
}
