/*
 * Shows the form for a new community and sends it through a draft that is kept on the device. The
 * submit button starts disabled and is enabled only when the draft, the list of versions and the
 * submit handler are in place. After each wait the code checks that the panel is still the current
 * one before it goes on. A successful answer closes the panel and leads to the new community.
 */
import { createProfileNeed } from "../account/profile-need";
import type { App, OwnProfile } from "../app/app";
import { needOwner } from "../app/need-owner";
import { sendByButton } from "../forms/by-button";
import { createFormRun } from "../forms/form-run";
import { openPanel } from "../forms/panel";
import { html, type Markup } from "../kit/html";
import { uuid } from "../kit/ids";
import { isRecord, messageOf } from "../kit/records";
import { groupFormats } from "../model/communities";
import { bindLocationFields, locationFields } from "../territory/location-fields";
import { bindGroupCreateDraft, type GroupForm } from "./group-create-draft";
import { bindGroupDraftVersions } from "./group-draft-versions";

/** «Создать сообщество»: sending the form again after a lost answer makes no second community. */

const radiusFields = html`<p class="hint">Если точка не выбрана, ограничение по радиусу не применяется.</p>
  <button class="text-button" type="button" data-no-point>Не ограничивать по месту</button><p class="hint" role="status" data-place-status></p>
  <label>Радиус от выбранной точки, км<input name="radius" type="number" min="0.1" max="20000" step="0.1" value="5" autocomplete="off"></label>`;

const groupForm = (profile: OwnProfile | null): Markup => html`<form id="groupForm" data-draft>
  <input type="hidden" name="requestId" value="${uuid()}">
  <label>Название<input name="title" required maxlength="120" autocomplete="off"></label>
  <label>Тема / направление<input name="topic" required maxlength="100" autocomplete="off" placeholder="Косметология, автомобили, команда компании"></label>
  <label>Формат<select name="format" autocomplete="off">${groupFormats.map((format) => html`<option>${format}</option>`)}</select></label>
  <label>Доступ<select name="access" autocomplete="off"><option value="closed">Закрытая — заявка и ручное одобрение</option><option value="open">Открытая — вступление без одобрения</option></select></label>
  <label>Описание<textarea name="description" required maxlength="2000" rows="3" autocomplete="off"></textarea></label>
  <label>Правила вступления и общения<textarea name="rules" maxlength="2000" rows="2" autocomplete="off" placeholder="Кого вы принимаете в группу"></textarea></label>
  ${locationFields(profile, { more: radiusFields })}
  <p class="hint">В закрытой группе создатель одобряет заявки; в открытую вступают без одобрения. Название «профессиональная» само по себе не подтверждает квалификацию участников.</p>
  <p class="form-error" role="alert"></p>
  <p class="hint" role="status" data-draft-status></p>
  <button type="submit" disabled>Создать сообщество</button></form>`;

function bindNoPoint(form: HTMLFormElement): void {
  // Clears both coordinates but leaves the radius as it is, since the hint says that it has no
  // effect without a point.
  (form.querySelector("[data-no-point]") as HTMLButtonElement).onclick = () => {
    const [lat, lng] = ["lat", "lng"].map((name) => form.elements.namedItem(name) as HTMLInputElement);
    for (const field of [lat, lng]) if (field) field.value = "";
    // Setting a value from code fires no event. The first event tells the territory fields that
    // the point is gone; the second passes for typing, so the draft saves the empty coordinates.
    // Both bubble, because their listeners may sit on an ancestor of the field.
    for (const event of ["territory-clear-point", "input"]) lat?.dispatchEvent(new Event(event, { bubbles: true }));
    (form.querySelector("[data-place-status]") as HTMLElement).textContent = "Ограничение по точке и радиусу выключено";
  };
}

/**
 * Number("") is 0, which is a real coordinate, so an empty or absent text has to become null
 * first.
 */
const numberOf = (text = ""): number | null => (text === "" ? null : Number(text));

/**
 * Only the coordinates change type: "55.7" becomes 55.7, while the radius is sent as text, such as
 * "5".
 */
const requestOf = ({ lat, lng, ...texts }: GroupForm) => ({ ...texts, lat: numberOf(lat), lng: numberOf(lng) });

export function openSection(app: App) {
  const { needProfile } = createProfileNeed(app);

  async function createGroup(): Promise<void> {
    const owner = needOwner(app);
    // The callback presses the same action again, so that the creation can be taken up anew once
    // there is a profile.
    if (!needProfile(() => app.press({ createGroup: "" }))) return;
    const panel = openPanel(app, {
      title: "Создать сообщество",
      content: groupForm(app.state.me?.profile ?? null),
      owner,
    });
    const form = panel.root.querySelector("#groupForm") as HTMLFormElement;
    const status = form.querySelector("[data-draft-status]") as HTMLElement;
    const tell = (text: string) => {
      status.textContent = text;
    };
    sendByButton(form);
    bindLocationFields(form, app);
    bindNoPoint(form);
    // A draft that cannot be opened is told in the status line and leaves `draft` undefined. The
    // function then stops below with the button still disabled, so nothing is sent without a kept
    // id.
    const draft = await bindGroupCreateDraft(form, { owner, isCurrent: panel.isCurrent, tell }).catch(
      (error: unknown) => {
        if (panel.isCurrent()) tell(messageOf(error));
      },
    );
    if (!draft || !panel.isCurrent()) return;
    bindGroupDraftVersions(form, draft, panel.isCurrent);
    createFormRun(app.notice)("#groupForm", async () => {
      // Read before the request, because the choice in the form could change while the answer is
      // awaited.
      const isForum = (form.elements.namedItem("format") as HTMLSelectElement).value === "Форум";
      // The draft hands over the values with their requestId, so a repeated press after a lost
      // answer sends the same id again.
      const reply = await draft.submit((values) => app.api("groups", requestOf(values), owner));
      // Someone who has left the panel meanwhile is not pulled away to another page.
      if (!panel.isCurrent()) return;
      panel.close();
      const id = isRecord(reply) && typeof reply.id === "string" ? reply.id : null;
      // A forum opens among the groups, and other formats open as a chat. Without an id in the
      // answer there is nothing to open, so even a forum leads to the list of chats.
      await app.route(isForum && id ? "groups" : "chats", id ? { chat: id } : { openList: true });
    });
    // Comes last: a press before the submit handler is bound would let the browser send the form
    // by itself.
    (form.querySelector("[type=submit]") as HTMLButtonElement).disabled = false;
  }

  return { actions: { createGroup } };
}
