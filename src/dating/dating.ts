import { isAdultAccount } from "../account/adult-age";
import { withDeadline } from "../kit/deadline";
import { ask } from "../kit/dialogs";
import { fill, html } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { isRecord, messageOf } from "../kit/records";
import { head } from "../kit/screen-parts";
import type { App } from "../shell/app";
import * as offlineStore from "../store/offline-store";
import { isRefusal } from "./dating-draft-copy";
import type { DatingDraftInfo, DatingFields } from "./dating-draft-records";
import { createDatingDurableDrafts } from "./dating-durable-drafts";
import { createDatingOpening, type DatingOpening } from "./dating-opening";
import { showPinChoice } from "./dating-protection";
import { lock } from "./dating-unlock";

/**
 * The dating section: for now one private profile, which is shown to nobody. Behind a PIN it closes by itself as soon as
 * the page is hidden or left, and without the server it goes on with the draft of the device.
 */

/** Whoever has a draft on the device doesn't wait longer for a silent server. */
const patienceMs = 1500;

interface DatingStatus {
  enabled: boolean;
  has_pin: boolean;
  pin_required: boolean;
  /** Another one after a deletion. */
  profile?: string;
}

function readStatus(value: unknown): DatingStatus {
  if (!isRecord(value)) throw new Error("Сервер временно недоступен. Попробуйте позже.");
  const { enabled, has_pin, pin_required, profile } = value;
  return {
    ...{ enabled: enabled === true, has_pin: has_pin === true, pin_required: pin_required !== false },
    ...(typeof profile === "string" && { profile }),
  };
}

/** Asks the server; without it, the draft of the device tells how the section is closed. */
async function findStatus(
  opening: DatingOpening,
  draft: DatingDraftInfo | null,
  isPatient: boolean,
): Promise<DatingStatus> {
  const request = () => opening.request({ action: "status" });
  const late = () => new Error("Проверка связи не завершена");
  // a draft whose protection is being changed opens with the server only
  const canGoOn = draft?.exists && !draft.protectionPending;
  try {
    return readStatus(await (canGoOn && !isPatient ? withDeadline(patienceMs, request, late) : request()));
  } catch (error) {
    if (isRefusal(error)) throw error;
    const now = await opening.drafts.inspect(opening.owner).catch(() => null);
    if (!now?.exists) throw error;
    if (now.protectionPending) throw new Error("Для завершения смены защиты подключитесь к интернету");
    opening.offlineMode = true;
    return { enabled: true, has_pin: now.protected, pin_required: now.protected };
  }
}

/** The server has let this account in: from now on the device opens it without a network, too. */
async function keepAccess({ app, owner }: DatingOpening, epoch: number): Promise<void> {
  const now = await offlineStore.activateOfflineOwner(owner, epoch, true).catch(() => undefined);
  // a device that has no room keeps nobody from the server
  if (now === undefined) return;
  if (now === null) throw new Error("Аккаунт изменился. Откройте знакомства заново");
  if (await offlineStore.hasSnapshot({ owner, epoch: now }, "/api/me")) return;
  if (!(await offlineStore.saveSnapshot(owner, "/api/me", app.state.me, now)))
    throw new Error("Данные входа для офлайн-режима не сохранены");
}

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

export function openSection(app: App) {
  const drafts = createDatingDurableDrafts();
  let opening: DatingOpening | null = null;
  /** It is known that there is a profile: a lock asks for its PIN. Before that it closes the whole opening. */
  let isOpen = false;
  /** What the next opening begins with, when this one leads to it. */
  let next: { text: DatingFields | null } | null = null;

  async function open(life: Lifetime, owner: string): Promise<void> {
    const { text = null } = next ?? {};
    const isPatient = next !== null;
    next = null;
    isOpen = false;
    const current = createDatingOpening({
      ...{ app, owner, drafts },
      async openAnew(unsaved) {
        next = { text: unsaved };
        await app.route("dating");
      },
    });
    opening = current;
    current.draft = text;
    current.localChanged = text !== null;
    life.own(() => {
      current.life.end();
      // the next screen may be long on its way
      if (current.protectedMode) app.main.querySelector(".private")?.replaceChildren();
    });
    current.show(html`<p role="status">Проверяем доступ…</p>`);

    // a sign-out in another window meanwhile must count
    const epoch = await offlineStore.offlineEpoch();
    const seen = await drafts.inspect(owner).catch(() => null);
    const status = await findStatus(current, seen, isPatient);
    if (!current.isCurrent()) return;
    if (!current.offlineMode) {
      await keepAccess(current, epoch);
      await drafts.followProfile(owner, seen, status);
    }
    if (!current.isCurrent()) return;
    if (!status.enabled) return showEnabling(current);

    current.protectedMode = status.pin_required || status.has_pin;
    isOpen = true;
    if (!current.offlineMode) await markOtherProtection(current);
    if (!current.isCurrent()) return;
    if (status.has_pin) current.showUnlock();
    else if (current.protectedMode) showPinChoice(current);
    else await current.enter("");
  }

  /** The PIN was set or switched off elsewhere: the next entering closes the draft as the section is closed now. */
  async function markOtherProtection({ owner, protectedMode }: DatingOpening): Promise<void> {
    const draft = await drafts.inspect(owner).catch(() => null);
    if (draft?.exists && !draft.protectionPending && draft.protected !== protectedMode)
      await drafts.commitProtectionWithoutRead(owner, async () => ({ ok: true }));
  }

  async function isAdult(owner: string): Promise<boolean> {
    try {
      return await isAdultAccount(app, owner);
    } catch (error) {
      const draft = isRefusal(error) ? null : await drafts.inspect(owner).catch(() => null);
      // whoever has a draft here was let in by the server
      if (draft?.exists) return true;
      throw error;
    }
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
      ...{ title: "Закрыть без сохранения?", text: "Введённые изменения не сохранятся." },
      ...{ yes: "Закрыть", no: "Вернуться", isHarmful: true },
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
  window.addEventListener("focus", () => opening?.copy.follow().catch(() => undefined));

  return {
    screens: {
      async dating(life: Lifetime): Promise<void> {
        const owner = app.getOwner();
        if (!owner) return;
        if (await isAdult(owner)) return life.ended ? undefined : open(life, owner);
        if (life.ended) return;
        fill(app.main, ageNeeded);
        // the date may be given right here
        life.listen(window, "quilba-own-profile-updated", ({ detail }: CustomEvent<{ kind: string }>) => {
          if (detail.kind === "birth") void app.route("dating");
        });
      },
    },
  };
}
