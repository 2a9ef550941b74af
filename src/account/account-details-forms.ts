/*
 * Opens a dialog for the information text or the birth date, both through `openDetails`, which
 * takes what differs from a `DetailsForm`. The dialog shows a loading note first, then the form
 * with fresh values, or the error with a button to try again. The owner is taken once at the start
 * and goes with the read, the save and the event, so all three concern the account that opened the
 * dialog.
 */
import type { App } from "../app/app";
import { needOwner } from "../app/need-owner";
import { createFormRun } from "../forms/form-run";
import { announce } from "../kit/announce";
import { readFresh } from "../kit/fresh-read";
import { html, type Markup } from "../kit/html";
import { localDay } from "../kit/local-time";
import { isRecord, messageOf } from "../kit/records";
import { mostRawLength } from "../model/profile-fields";
import type { ProfileSaved } from "./profile-identity-controller";
import { profileInformationLimit } from "./profile-information-policy";

/** The two details of the account that the header menu changes: each form writes its own field and no other. */

interface DetailsForm {
  /**
   * Goes out with the event after a save, so that listeners can tell which detail has changed.
   */
  kind: ProfileSaved["kind"];
  title: string;
  /** The fields, filled with what the server itself has: an old copy would undo later changes. */
  fields: (details: Record<string, unknown>) => Markup;
  submit: string;
  /** The button that opens the form again. */
  retry: Markup;
  saved: string;
}

const information: DetailsForm = {
  kind: "caption",
  title: "Информация",
  // The limit in the hint depends on the type of account, and a missing type counts as personal;
  // `maxlength` is the same for everyone.
  fields: ({ caption, accountType }) => html`
    <label>Несколько слов о себе<textarea name="caption" autocomplete="off" rows="3" maxlength="${mostRawLength}">${String(caption ?? "")}</textarea></label>
    <p class="hint">Информация (до ${profileInformationLimit(accountType ?? "personal")} символов). Можно добавить ссылку https:// на свой сайт.</p>`,
  submit: "Сохранить",
  retry: html`<button class="secondary" type="button" data-own-information>Повторить</button>`,
  saved: "Информация сохранена.",
};

const birthDate: DetailsForm = {
  kind: "birth",
  title: "Изменить дату рождения",
  // A function, so that `localDay()` is asked when the form is drawn: a page left open past
  // midnight still offers the current day as the latest.
  fields: ({ birth }) =>
    html`<label>Дата рождения<input name="birth" type="date" autocomplete="off" required max="${localDay()}" value="${String(birth ?? "")}"></label>`,
  submit: "Сохранить дату рождения",
  retry: html`<button class="secondary" type="button" data-birth-date>Повторить</button>`,
  saved: "Дата рождения сохранена.",
};

export function openSection(app: App) {
  async function openDetails({ kind, title, fields, submit, retry, saved }: DetailsForm): Promise<void> {
    const owner = needOwner(app);
    const dialog = app.modal(
      title,
      html`<div aria-busy="true" data-account-details><p role="status">Загружаем…</p></div>`,
    );
    // The loading note also marks this opening of the dialog. Later content replaces it, which is
    // how an answer that comes too late is recognised.
    const waiting = dialog.querySelector("[data-account-details]");
    // false once the dialog was closed or shows something else
    const isWanted = () => waiting?.isConnected === true && dialog.open && app.getOwner() === owner;

    let details: unknown;
    try {
      details = await readFresh("account-details", owner);
    } catch (error) {
      // A late error must not overwrite what the dialog shows by now, or reopen one that the user
      // has closed.
      if (isWanted())
        app.modal(
          title,
          html`<p class="form-error error" role="alert">${messageOf(error)}</p><div class="dialog-actions">${retry}</div>`,
        );
      return;
    }
    if (!isWanted() || !isRecord(details)) return;
    app.modal(
      title,
      html`<form id="accountDetails">${fields(details)}<p class="form-error" role="alert"></p>
        <button type="submit">${submit}</button></form>`,
    );
    // The second `app.modal` fills the same dialog element, so the reference from the first call
    // finds the form.
    const form = dialog.querySelector("#accountDetails") as HTMLFormElement;
    form.querySelector<HTMLElement>("textarea, input")?.focus();
    createFormRun(app.notice)("#accountDetails", async (values) => {
      await app.api("account-details", values, owner);
      // Reached only when the save has succeeded: the header menu reads the account again on this
      // event and would otherwise show the old text.
      announce(window, "quilba-own-profile-updated", { owner, kind });
      // If the dialog has moved on to other content during the save, the form is detached and
      // closing would shut that content.
      if (form.isConnected) dialog.close();
      app.notice(saved);
    });
  }

  return { actions: { ownInformation: () => openDetails(information), birthDate: () => openDetails(birthDate) } };
}
