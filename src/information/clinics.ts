/*
 * Shows the form for an organisation's medical licence and stores what is entered. The screen
 * reads the stored application, draws the form from it and remembers the texts it started with.
 * Saving reads the application once more, combines it with the form, sends the result and draws
 * the screen anew. The checkbox decides whether the licence fields are shown and required.
 */
import type { App } from "../app/app";
import { createChanges } from "../forms/changes";
import { createFormRun } from "../forms/form-run";
import { tellWhenLeft } from "../forms/left-form";
import { fill, html, type Markup } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { isRecord, textOf } from "../kit/records";
import { head } from "../kit/screen-parts";

/** The form with the medical licence of an organisation. The service stores it; nobody checks it yet. */

const names = ["legal_name", "inn", "license", "address", "services"];

/** What the form says of the licence, or the server. */
const textsOf = (record: Record<string, unknown> | null): Record<string, string> =>
  Object.fromEntries(names.map((name) => [name, textOf(record?.[name])]));

/**
 * Stands on the screen whenever an application is stored, so it also appears after saving, when
 * the screen is drawn again.
 */
const saved = "Данные сохранены. Проверка ещё не выполнена.";

/**
 * Null means that nothing is stored yet: the box is then unchecked and the fields start hidden.
 */
function licenceForm(application: Record<string, unknown> | null): Markup {
  const fieldOf = (name: string) => textsOf(application)[name];
  return html`<form id="clinicForm">
    <label><input type="checkbox" name="has_license"${application && html` checked`}><span>У организации есть медицинская лицензия</span></label>
    <fieldset${!application && html` hidden`}>
      <label>Юридическое название<input name="legal_name" maxlength="200" autocomplete="organization" value="${fieldOf("legal_name")}"></label>
      <label>ИНН<input name="inn" inputmode="numeric" pattern="\\d{10}|\\d{12}" title="10 или 12 цифр" maxlength="12" autocomplete="off" value="${fieldOf("inn")}"></label>
      <label>Номер лицензии<input name="license" maxlength="100" autocomplete="off" value="${fieldOf("license")}"></label>
      <label>Адрес места медицинской деятельности<input name="address" maxlength="500" autocomplete="off" value="${fieldOf("address")}"></label>
      <label>Работы и услуги по лицензии<textarea name="services" rows="4" maxlength="2000" autocomplete="off">${fieldOf("services")}</textarea></label>
    </fieldset>
    <p class="hint">Проверка должна подтвердить лицензиата, действующий статус, конкретный адрес и разрешённые работы. Галочка не подтверждает лицензию.</p>
    <p class="form-error" role="alert"></p>
    <button class="primary" type="submit">Сохранить данные лицензии</button>
  </form>`;
}

export function openSection(app: App) {
  async function clinics(life: Lifetime): Promise<void> {
    // Any reply that isn't a record counts as no application.
    const readApplication = async () => {
      const reply = await app.api("clinic-application");
      return isRecord(reply) ? reply : null;
    };
    const application = await readApplication();
    // The user may have left during the request, and drawing now would overwrite the screen he
    // went to.
    if (life.ended) return;
    // Keeps the texts as they were first shown, the starting point for telling what the user has
    // changed.
    const changes = createChanges(textsOf(application));
    fill(
      app.main,
      html`${head("Клиники")}
        <p class="lead">Врачи и клиники будут представлены в общей Lumessa. Здесь оформляется допуск к медицинским услугам. Проверка лицензии ещё не подключена; медицинская публикация пока закрыта.</p>
        ${licenceForm(application)}
        <p class="banner">${application ? saved : "Проверка реестра ещё не подключена."}</p>
        <nav class="document-links" aria-label="Подробнее">
          <a href="${__OPERATOR__.licenceRegister}" target="_blank" rel="noopener noreferrer">Открыть реестр Росздравнадзора</a>
          ${app.hasScreen("beauty") && html`<button type="button" data-route="beauty">услуги Lumessa</button>`}</nav>
        <h2 class="section-title">Честный знак</h2>
        <p class="lead">Интеграция не подключена. Нужны кабинет участника, товарные группы, права и отдельная проверка обмена. Ключ электронной подписи в форму не загружается.</p>`,
    );
    // The elements exist only after fill, so they are looked up here and not earlier.
    const form = app.main.querySelector("#clinicForm") as HTMLFormElement;
    const box = form.elements.namedItem("has_license") as HTMLInputElement;
    const fields = form.querySelector("fieldset") as HTMLFieldSetElement;

    function showLicenceFields(): void {
      // Hiding neither empties the fields nor takes them out of the form: a text typed before the
      // box was unchecked is still there when it is checked again.
      fields.hidden = !box.checked;
      for (const field of fields.querySelectorAll<HTMLInputElement>("input, textarea")) field.required = box.checked;
      // the browser would refuse the form because of a hidden field
      form.noValidate = !box.checked;
    }

    box.onchange = showLicenceFields;
    // The change event doesn't fire for the state in which the form is drawn, so the rules are
    // applied once by hand.
    showLicenceFields();
    const left = {
      isCurrent: () => !life.ended,
      notice: app.notice,
      text: "Нет подтверждения, что данные лицензии сохранены.",
    };
    createFormRun(app.notice)("#clinicForm", async (record) => {
      await tellWhenLeft(async () => {
        // The application may have been changed elsewhere since the form was drawn, so the newest
        // one is read right before saving.
        const newest = await readApplication();
        // With nothing stored there is nothing to combine, and the form's record is sent as it is.
        const texts = newest ? changes(textsOf(newest), textsOf(record)) : record;
        // Set after the texts, so that it wins over a value from the form. A form leaves out an
        // unchecked box, while this sends a clear false.
        await app.api("clinic-application", { ...texts, has_license: box.checked });
      }, left);
      app.notice("Данные сохранены, проверка ещё не выполнена");
      // Drawing anew also gives the next save a fresh starting point.
      if (!life.ended) await clinics(life);
    });
  }

  return { screens: { clinics } };
}
