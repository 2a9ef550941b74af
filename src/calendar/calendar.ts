/*
 * Ties the calendar screen to the action for a new event, and once one is saved has the open
 * calendar page show it.
 */
import { createProfileNeed } from "../account/profile-need";
import type { App } from "../app/app";
import { createStandingScreens } from "../forms/standing-screens";
import { openEventForm } from "./calendar-event-form";
import { openCalendarPage } from "./calendar-page";

/** «Личный календарь»: all that has a time, wherever it was written down. */
export function openSection(app: App) {
  const { needProfile } = createProfileNeed(app);
  const pages = createStandingScreens(app, {
    open: (place?: number) => openCalendarPage(app, place),
    placeOf: () => app.main.scrollTop,
  });

  return {
    screens: { calendar: pages.screen("calendar") },
    actions: {
      newEvent(): void {
        // The form opens only on a true answer; the callback given here repeats this same press.
        if (needProfile(() => app.press({ newEvent: "" })))
          openEventForm(app, async (event) => pages.current()?.showNew(event));
      },
    },
  };
}
