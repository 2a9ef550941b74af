import type { App } from "../app/app";
import { ask } from "../kit/dialogs";
import { unheard } from "../kit/faults";
import { fill, html } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import { head } from "../kit/screen-parts";
import { findAccess, isAdult } from "./dating-access";
import type { DatingFields } from "./dating-draft-records";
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
  // the date may be given right here
  life.listen(window, "quilba-own-profile-updated", ({ detail }) => {
    if (detail.kind === "birth") void app.route("dating");
  });
}

export function openSection(app: App) {
  const drafts = createDatingDurableDrafts();
  let opening: DatingOpening | null = null;
  /** It is known that there is a profile: a lock asks for its PIN. Before that it closes the whole opening. */
  let isOpen = false;
  /** What the next opening begins with, when this one leads to it. */
  let next: { text: DatingFields | null; localError: string } | null = null;

  async function open(life: Lifetime, owner: string): Promise<void> {
    const { text = null, localError = "" } = next ?? {};
    const isPatient = next !== null;
    next = null;
    isOpen = false;
    const current = createDatingOpening({
      app,
      owner,
      drafts,
      async openAnew(unsaved) {
        // a text that the device couldn't keep is asked about on the way out
        next = { text: unsaved, localError: unsaved ? current.localError : "" };
        await app.route("dating");
      },
    });
    opening = current;
    Object.assign(current, { draft: text, localChanged: text !== null, localError });
    life.own(() => {
      current.life.end();
      // the next screen may be long on its way
      if (current.protectedMode) app.main.querySelector(".private")?.replaceChildren();
    });
    current.show(html`<p role="status">Проверяем доступ…</p>`);
    try {
      await showFirst(current, life, isPatient);
    } catch (error) {
      // the page was hidden meanwhile, and says so
      if (current.isCurrent()) throw error;
    }
  }

  async function showFirst(current: DatingOpening, life: Lifetime, isPatient: boolean): Promise<void> {
    const access = findAccess(current, isPatient);
    // who is too young hears it from this page, not from the server
    access.catch(unheard);
    if (!(await isAdult(current))) return showAge(current, life);
    const { enabled, has_pin, pin_required } = await access;
    if (!current.isCurrent()) return;
    if (!enabled) return showEnabling(current);

    current.protectedMode = pin_required || has_pin;
    isOpen = true;
    if (has_pin) current.showUnlock();
    else if (current.protectedMode) showPinChoice(current);
    else await current.enter("");
  }

  /** What was typed is on the device before anybody goes on. */
  async function leave(): Promise<boolean> {
    if (!opening?.isCurrent()) return true;
    try {
      await opening.copy.flush();
    } catch (error) {
      app.notice(`${messageOf(error).replace(/[^.!?…]$/, "$&.")} Не закрывайте форму.`);
      return false;
    }
    // behind the lock there is a text that could not be kept
    if (!opening.draft || !opening.localError) return true;
    return ask({
      title: "Закрыть без сохранения?",
      text: "Введённые изменения не сохранятся.",
      yes: "Закрыть",
      no: "Вернуться",
      isHarmful: true,
    });
  }

  function hide(): void {
    if (!document.hidden || !opening?.isCurrent()) return;
    if (isOpen) lock(opening);
    else {
      opening.life.end();
      fill(app.main, lockedPage);
    }
  }

  app.departures.push(leave);
  document.addEventListener("visibilitychange", hide);
  // what can't be read now is told by the next save
  window.addEventListener("focus", () => opening?.copy.follow().catch(unheard));

  return {
    screens: {
      async dating(life: Lifetime): Promise<void> {
        const owner = app.getOwner();
        if (owner) await open(life, owner);
      },
    },
  };
}
