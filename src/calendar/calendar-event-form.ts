/*
 * Shows a panel with a form for a personal event and sends it to the server for the owner taken
 * when it opened. Times go out as milliseconds, coordinates as numbers or null. After a success
 * the caller gets the event through `onAdded`, or, if the panel was left meanwhile, a change of
 * the calendar is announced. A failure announces it too and goes back to the form.
 */
import type { App, OwnProfile } from "../app/app";
import { needOwner } from "../app/need-owner";
import { createFormRun } from "../forms/form-run";
import { createOnceForms } from "../forms/once-form";
import { openPanel } from "../forms/panel";
import { announce } from "../kit/announce";
import { html, type Markup } from "../kit/html";
import { bindLocationFields, locationFields } from "../territory/location-fields";

const eventForm = (profile: OwnProfile | null): Markup => html`<form id="eventForm">
  <label>Название<input name="title" required maxlength="120" autocomplete="off"></label>
  <label>Начало<input type="datetime-local" name="start" required autocomplete="off"></label>
  <label>Конец<input type="datetime-local" name="end" required autocomplete="off"></label>
  ${locationFields(profile, { place: profile })}
  <p class="form-error" role="alert"></p>
  <button type="submit">Сохранить</button></form>`;

export interface NewEvent {
  title: string;
  start: number;
}

/** Opens the form for a new event. `onAdded` runs once the server has it, if the form is still open. */
export function openEventForm(app: App, onAdded: (event: NewEvent) => Promise<void>): void {
  const owner = needOwner(app);
  const content = eventForm(app.state.me?.profile ?? null);
  const panel = openPanel(app, { title: "Добавить событие", content, owner });
  const form = panel.root.querySelector("form") as HTMLFormElement;
  const textIn = (name: string) => (form.elements.namedItem(name) as HTMLInputElement).value;
  // Text such as 2030-05-01T10:00 carries no zone, so Date reads it in the zone of the device.
  const timeOf = (name: string) => new Date(textIn(name)).getTime();
  // Number("") is 0, a real coordinate, so an empty field has to become null instead.
  const coordinateOf = (name: string) => (textIn(name) ? Number(textIn(name)) : null);
  const forms = createOnceForms(owner, "calendar");
  bindLocationFields(form, app);
  form.addEventListener("restored", () =>
    form.querySelector("[name=lat]")?.dispatchEvent(new Event("territory-restored", { bubbles: true })),
  );
  // Called after the listener above is in place, so that a restore during this call is heard too.
  forms.keep(form, "");

  const changed = () => announce(window, "quilba-calendar-changed");
  createFormRun(app.notice)("#eventForm", async () => {
    const event = {
      title: textIn("title"),
      start: timeOf("start"),
      end: timeOf("end"),
      country: textIn("country"),
      city: textIn("city"),
      district: textIn("district"),
      lat: coordinateOf("lat"),
      lng: coordinateOf("lng"),
    };
    try {
      await forms.send(form, (requestId) => app.api("events", { ...event, requestId }, owner));
    } catch (error) {
      // the event may have arrived all the same: then the calendar behind the form shows it
      changed();
      // Thrown on, so that the panel isn't closed below and `onAdded` doesn't run.
      throw error;
    }
    // Asked before `close`, while the answer still tells whether somebody has left the panel by
    // themselves.
    const isAwaited = panel.isCurrent();
    panel.close();
    if (isAwaited) await onAdded(event);
    // somebody who has gone on to another screen stays there
    else changed();
  });
}
