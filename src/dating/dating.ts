import type { App } from "../app/app";
import { ask } from "../kit/dialogs";
import { unheard } from "../kit/faults";
import { fill, html } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import { head } from "../kit/screen-parts";
import type { DatingFields } from "../model/dating-fields";
import { findAccess, isAdult } from "./dating-access";
import { createDatingDurableDrafts } from "./dating-durable-drafts";
import { createDatingOpening, type DatingOpening } from "./dating-opening";
import { showPinChoice } from "./dating-protection";
import { lock } from "./dating-unlock";

/**
 * The dating section: for now one private profile, which is shown to nobody. Behind a PIN it closes by itself as soon as
 * the page is hidden or left, and without the server it goes on with the draft of the device.
 */

function showEnabling(opening: DatingOpening): void {
  opening.show(html`<form id="datingEnable" data-draft>
    <label><input type="checkbox" name="consent" required><span>Хочу создать отдельную пустую анкету знакомств</span></label>
    <p class="hint">Сейчас доступен только личный черновик. Поиск людей, публикация и переписки знакомств ещё не запущены.</p>
    <p class="form-error" role="alert"></p>
    <button type="submit">Создать черновик</button></form>`);
  opening.formRun("#datingEnable", async () => {
    await opening.request({ action: "enable", consent: true });
    await opening.reopen();
  });
}

const lockedPage = html`<div class="empty locked"><h1>Знакомства заблокированы</h1>
  <button class="primary" type="button" data-route="dating">Ввести PIN</button></div>`;

const ageNeeded = html`${head("Знакомства · 18+")}
  <div class="empty"><h2>Раздел доступен с 18 лет</h2><p>Укажите дату рождения, чтобы его открыть.</p>
    <button class="primary" type="button" data-birth-date>Дата рождения</button></div>`;

function showAge({ app, isCurrent, life: opening }: DatingOpening, life: Lifetime): void {
  if (!isCurrent()) return;
  opening.end();
  fill(app.main, ageNeeded);
  // the date of birth can be given on this very screen
  life.listen(window, "quilba-own-profile-updated", ({ detail }) => {
    if (detail.kind === "birth") void app.route("dating");
  });
}

export function openSection(app: App) {
  const drafts = createDatingDurableDrafts();
  let opening: DatingOpening | null = null;
  /** The profile has been found: a lock asks for its PIN. Before that a lock ends the whole opening. */
  let isOpen = false;
  /** What one opening hands on to the next, when it leads to that. */
  let next: { text: DatingFields | null; localError: string } | null = null;

  async function openDating(life: Lifetime, owner: string): Promise<void> {
    const { text = null, localError = "" } = next ?? {};
    const isPatient = next !== null;
    next = null;
    isOpen = false;
    const current = createDatingOpening({
      app,
      owner,
      drafts,
      async openAnew(unsaved) {
        // the error comes along with an unsaved text: both are asked about on the way out
        next = { text: unsaved, localError: unsaved ? current.localError : "" };
        await app.route("dating");
      },
    });
    opening = current;
    Object.assign(current, { draft: text, localChanged: text !== null, localError });
    life.own(() => {
      current.life.end();
      // the next screen may take long, and the private text must not be seen until then
      if (current.protectedMode) app.main.querySelector(".private")?.replaceChildren();
    });
    current.show(html`<p role="status">Проверяем доступ…</p>`);
    try {
      await showFirst(current, life, isPatient);
    } catch (error) {
      // the page was hidden meanwhile and shows that it is locked
      if (current.isCurrent()) throw error;
    }
  }

  async function showFirst(current: DatingOpening, life: Lifetime, isPatient: boolean): Promise<void> {
    // the server refuses whoever is too young, so it is not even asked
    if (!(await isAdult(current))) return showAge(current, life);
    const { enabled, has_pin, pin_required } = await findAccess(current, isPatient);
    if (!current.isCurrent()) return;
    if (!enabled) return showEnabling(current);

    current.protectedMode = pin_required || has_pin;
    isOpen = true;
    if (has_pin) current.showUnlock();
    else if (current.protectedMode) showPinChoice(current);
    else await current.enter("");
  }

  /** Stores the typed text before the section is left. False keeps the reader here. */
  async function mayLeave(): Promise<boolean> {
    if (!opening?.isCurrent()) return true;
    try {
      await opening.copy.flush();
    } catch (error) {
      app.notice(`${messageOf(error).replace(/[^.!?…]$/, "$&.")} Не закрывайте форму.`);
      return false;
    }
    // behind the lock there is a text that the device couldn't keep
    if (!opening.draft || !opening.localError) return true;
    return ask({
      title: "Закрыть без сохранения?",
      text: "Введённые изменения не сохранятся.",
      yes: "Закрыть",
      no: "Вернуться",
      isHarmful: true,
    });
  }

  function lockHidden(): void {
    if (!document.hidden || !opening?.isCurrent()) return;
    if (isOpen) lock(opening);
    else {
      opening.life.end();
      fill(app.main, lockedPage);
    }
  }

  app.departures.push(mayLeave);
  document.addEventListener("visibilitychange", lockHidden);
  // a failure shows at the next save
  window.addEventListener("focus", () => opening?.copy.follow().catch(unheard));

  return {
    screens: {
      async dating(life: Lifetime): Promise<void> {
        const owner = app.getOwner();
        if (owner) await openDating(life, owner);
      },
    },
  };
}
