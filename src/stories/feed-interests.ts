/*
 * Lets the owner choose topics and switch personal recommendations, then saves the choice and
 * returns the list to its start. The settings are read once to fill the form and again just before
 * saving. The comparison is given all three states: what was shown, what the server holds now and
 * what the form asks for. Saving and resetting share one submit handler.
 */
import type { App } from "../app/app";
import { createChanges } from "../forms/changes";
import { createFormRun } from "../forms/form-run";
import { openLoadedPanel } from "../forms/loaded-panel";
import { fill, html } from "../kit/html";
import { isRecord, messageOf } from "../kit/records";
import type { FeedPage } from "./feed-page";

/**
 * Anything but an array gives an empty list, and items that aren't strings are dropped: ["a", 3]
 * becomes ["a"].
 */
const textsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((text): text is string => typeof text === "string") : [];

const settingsOf = ({ interests, personalized }: Record<string, unknown>) => ({
  interests: textsOf(interests),
  personalized: personalized === true,
});

/** What a reset leaves. */
const unset = { interests: [], personalized: true };

/** «Мои интересы»: the settings of the recommendations. */
export async function openInterests(app: App, page: FeedPage): Promise<void> {
  const { owner } = page;
  async function read(): Promise<Record<string, unknown>> {
    const reply = await app.api("feed/preferences", undefined, owner);
    // An unreadable reply must not pass for empty settings. When this happens during a save, the
    // error comes before anything is written.
    if (!isRecord(reply)) throw new Error("Не удалось загрузить данные");
    return reply;
  }
  const opened = await openLoadedPanel(app, { title: "Мои интересы", owner }, read);
  if (!opened) return;
  const { panel, data } = opened;
  const shown = settingsOf(data);
  const changes = createChanges(shown);
  const box = (topic: string) =>
    html`<label><input type="checkbox" name="interests" value="${topic}"${shown.interests.includes(topic) && html` checked`}><span>${topic}</span></label>`;
  fill(
    panel.root,
    html`<form id="feedSettings"><p class="hint">Настройки относятся только к ленте. Личные переписки, точная геопозиция и анкета знакомств не используются.</p>
      <div class="ticks">${textsOf(data.topics).map(box)}</div>
      <label><input type="checkbox" name="personalized"${shown.personalized && html` checked`}><span>Учитывать интересы, подписки, лайки и сохранения</span></label>
      <p class="hint">При отключении — новые публикации по времени. Сброс очищает темы и скрытые публикации/авторов; ваши подписки, лайки и сохранения остаются.</p>
      <p class="form-error" role="alert"></p><button type="submit">Сохранить</button><button class="text-button" type="button">Сбросить настройки ленты</button></form>`,
  );

  // Carries the press of the reset button over to the submit handler, which can't otherwise tell
  // the two buttons apart.
  let isReset = false;
  createFormRun(app.notice)("#feedSettings", async (_, form) => {
    const choices = new FormData(form);
    // Unticked boxes are absent from the form's data, so presence alone means true.
    const settings = { interests: textsOf(choices.getAll("interests")), personalized: choices.has("personalized") };
    const isResetting = isReset;
    // Cleared before the first await. If the reset fails, the next ordinary save is not taken for
    // another reset.
    isReset = false;
    const next = changes(settingsOf(await read()), isResetting ? unset : settings);
    await app.api("feed/preferences", isResetting ? { reset: true } : next, owner);
    // Reached only after the server has accepted the settings. A failure above leaves the panel
    // open with its choices.
    panel.close();
    // the settings are saved, whatever becomes of the list
    if (page.isCurrent()) await page.turn({ offset: 0 }).catch((error: unknown) => app.notice(messageOf(error)));
  });
  const reset = panel.root.querySelector("form > .text-button") as HTMLButtonElement;
  reset.onclick = () => {
    isReset = true;
    reset.form?.requestSubmit();
  };
}
