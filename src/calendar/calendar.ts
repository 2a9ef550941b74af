import { needOwner } from "../account/need-owner";
import { createProfileNeed } from "../account/profile-need";
import type { Lifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import type { App } from "../shell/app";
import { openEventForm } from "./calendar-event-form";
import { type CalendarPage, openCalendarPage } from "./calendar-page";

/** «Личный календарь»: all that has a time, wherever it was written down. */
export function openSection(app: App) {
  const { main, state, notice } = app;
  const { needProfile } = createProfileNeed(app);
  let shown: CalendarPage | null = null;
  let place = 0;

  return {
    screens: {
      async calendar(visit: Lifetime, isReturn = false): Promise<void> {
        const isThere = shown?.isShown() === true;
        if (!isThere) {
          shown?.life.end();
          shown = openCalendarPage(app, { owner: needOwner(app), place: isReturn ? place : 0 });
        }
        const page = shown as CalendarPage;
        visit.own(() => {
          place = main.scrollTop;
          // the router names the next screen right after it has ended this one
          queueMicrotask(() => state.route !== "calendar" && page.life.end());
        });
        await page.refresh().catch((error: unknown) => {
          if (!isThere) throw error;
          notice(messageOf(error));
        });
      },
    },
    actions: {
      newEvent(): void {
        if (needProfile()) openEventForm(app, async (event) => shown?.showNew(event));
      },
    },
  };
}
