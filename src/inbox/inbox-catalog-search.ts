/*
 * Narrows the catalogue's answer to communities that can be offered, and shows a chosen one in a
 * dialog from which the account joins or applies. `loadInboxCatalog` fetches raw rows and
 * `inboxCatalogRows` checks them; `showInboxCatalogEntry` does both again for the chosen id, so it
 * acts on the membership of now and not on that of an older list. A submitted form goes through
 * `sendRequest` and `join`, and the result reaches the caller by `onMembership` and `onAccepted`.
 * Until the dialog opens `isCurrent` decides whether to go on, and afterwards the dialog's own
 * state does.
 */
import type { Api, App } from "../app/app";
import type { InboxFilter } from "../chats/inbox-order";
import { createFormRun } from "../forms/form-run";
import { createOnceForms } from "../forms/once-form";
import { elementOf, html, type Markup } from "../kit/html";
import { isRecord, textOf } from "../kit/records";
import { createTextSearch, foldText } from "../kit/search-text";
import type { InboxRow } from "../model/chat-records";
import {
  type GroupAccess,
  type GroupFormat,
  groupAccesses,
  groupFormats,
  type Membership,
  memberships,
} from "../model/communities";

/** Communities of the public catalogue, as the search of the chat list offers them: to join, or to apply. */

export interface CatalogMatch {
  id: string;
  title: string;
  description: string;
  rules: string;
  format: GroupFormat;
  access: GroupAccess;
  membership: Membership | null;
}

/**
 * A rejection in an open community leaves no way in, while in a closed one the account may apply
 * again. `showInboxCatalogEntry` draws the same line: a notice for the first, the form for the
 * second.
 */
export function catalogMembershipCaption({ membership, access }: Pick<CatalogMatch, "membership" | "access">): string {
  switch (membership) {
    case "accepted":
      return "Вы участник";
    case "rejected":
      return access === "open" ? "Доступ ограничен владельцем" : "Заявка отклонена · можно подать снова";
    case "pending":
      return "Заявка отправлена · откройте, чтобы проверить решение";
    case null:
      return access === "open" ? "Открытая" : "Вступление по заявке";
  }
}

/**
 * Gives null for a row without an id, a title, a known format or a known access, or when the query
 * isn't found in it. An unknown membership doesn't drop the row: it counts as null, like that of
 * someone who never applied.
 */
function readMatch(row: unknown, isFound: (text: string) => boolean): CatalogMatch | null {
  if (!isRecord(row) || typeof row.id !== "string" || !row.id || !textOf(row.title).trim()) return null;
  const format = groupFormats.find((one) => one === row.format);
  const access = groupAccesses.find((one) => one === row.access);
  const isMeant = isFound(foldText([row.title, row.topic, row.description].map(textOf).join("\n")));
  if (!format || !access || !isMeant) return null;
  const [title, description, rules] = [textOf(row.title), textOf(row.description), textOf(row.rules)];
  const membership = memberships.find((one) => one === row.membership) ?? null;
  return { id: row.id, title, description, rules, format, access, membership };
}

/** The communities that the account hasn't joined, channels last. */
export function inboxCatalogRows(
  rows: readonly unknown[],
  query: string,
  joined: readonly Pick<InboxRow, "id">[],
  filter: InboxFilter = "all",
): CatalogMatch[] {
  if (!query.trim() || !["all", "group", "channel"].includes(filter)) return [];
  const isFound = createTextSearch(query);
  // Starts with the joined chats and grows with each match, so one set drops both the communities
  // already joined and repeated ids.
  const met = new Set(joined.map(({ id }) => id));
  const found: CatalogMatch[] = [];
  for (const row of rows) {
    const match = readMatch(row, isFound);
    if (!match || met.has(match.id) || (filter !== "all" && (match.format === "Канал") !== (filter === "channel")))
      continue;
    met.add(match.id);
    found.push(match);
  }
  // Channels count as 1 and the rest as 0. The sort is stable, so the server's order stays within
  // each part.
  return found.sort((one, other) => Number(one.format === "Канал") - Number(other.format === "Канал"));
}

/** Searches the catalogue. Undefined when nobody waits for it any more. */
export async function loadInboxCatalog(
  query: string,
  read: (path: string) => Promise<unknown>,
  isCurrent: () => boolean,
): Promise<unknown[] | undefined> {
  const q = query.trim();
  if (!q || !isCurrent()) return undefined;
  const rows = await read(`groups?${new URLSearchParams({ q })}`);
  // Asked again after the wait and before the reply is judged: an outdated search ends quietly
  // even if its reply is no list.
  if (!isCurrent()) return undefined;
  if (!Array.isArray(rows)) throw new Error("Не удалось проверить каталог групп.");
  return rows;
}

export interface CatalogEntryOptions {
  id: string;
  query: string;
  /** The account that searches, and the client bound to it. */
  owner: string;
  api: Api;
  modal: App["modal"];
  notice: App["notice"];
  isCurrent: () => boolean;
  needProfile: (wish: () => Promise<void>) => boolean;
  /** What the server says about the membership now. */
  onMembership: (membership: Membership | null) => void;
  /**
   * Called when the account may open the conversation. `close` closes the dialog, and is false when it isn't shown any more.
   * `isWanted` stands for `isCurrent` when a profile was filled in meanwhile, which ends the search.
   */
  onAccepted: (close?: () => boolean, isWanted?: () => boolean) => Promise<void>;
}

const pending = html`<p role="status">Заявка отправлена. Содержание откроется после одобрения.</p>`;

const joinForm = ({ membership, access }: CatalogMatch): Markup => html`
  ${membership === "rejected" && html`<p>Предыдущая заявка отклонена. Вы можете подать новую.</p>`}
  <form id="joinForm">
    <label>Расскажите о себе<textarea name="note" maxlength="500" rows="3" autocomplete="off"></textarea></label>
    <p class="form-error" data-catalog-status role="alert"></p>
    <button type="submit">${access === "open" ? "Вступить" : "Подать заявку"}</button>
  </form>`;

/**
 * Shows a community that was found, or opens it when the account is a member by now. False when the answer came too late.
 */
export async function showInboxCatalogEntry(options: CatalogEntryOptions): Promise<boolean> {
  const { id, query, owner, api, modal, notice, isCurrent, needProfile, onMembership, onAccepted } = options;
  const rows = await loadInboxCatalog(query, (path) => api(path), isCurrent);
  if (!rows) return false;
  // Nothing is passed as joined here. Otherwise a community that the account belongs to would be
  // filtered out and could not be opened below.
  const community = inboxCatalogRows(rows, query, []).find((row) => row.id === id);
  if (!community) throw new Error("Группа недоступна или больше не соответствует запросу.");
  const { title, description, rules, access, membership } = community;
  onMembership(membership);
  if (!isCurrent()) return false;
  if (membership === "accepted") {
    await onAccepted();
    return true;
  }
  if (membership === "rejected" && access === "open") {
    modal(title, html`<p>Доступ ограничен владельцем группы.</p>`);
    return true;
  }

  // A request that is pending in a community which is open by now doesn't count as waiting: the
  // form is shown, with "Вступить" on its button.
  const isWaiting = membership === "pending" && access === "closed";
  const dialog = modal(
    title,
    html`<section class="panel" data-inbox-catalog-entry>
      ${description && html`<p>${description}</p>`}<p class="hint">${rules || "Условия уточняются у создателя"}</p>
      ${isWaiting ? pending : joinForm(community)}</section>`,
  );
  const section = dialog.querySelector("[data-inbox-catalog-entry]");
  const form = section?.querySelector("form");
  // The waiting text holds no form, so there is nothing to bind.
  if (!section || !form) return true;
  const status = form.querySelector("[data-catalog-status]") as HTMLElement;
  // An open dialog isn't enough: if its content was replaced, the section is detached and this
  // entry is gone.
  const isShown = () => dialog.open && section.isConnected;
  // the form of the catalogue has the same draft
  const forms = createOnceForms(owner, "communities");
  forms.keep(form, id);

  function closeEntry(): boolean {
    if (!isShown()) return false;
    dialog.close();
    return true;
  }

  // Only a reply with `ok` true and a membership of "accepted" or "pending" counts. Anything else
  // throws, "rejected" too, so `sendRequest` never reports an unconfirmed result.
  async function join(note: unknown): Promise<"accepted" | "pending"> {
    const reply = await api("groups/join", { group: id, note });
    const joined = isRecord(reply) && reply.ok === true && memberships.find((one) => one === reply.membership);
    if (joined !== "accepted" && joined !== "pending")
      throw new Error("Сервер не подтвердил вступление. Проверьте состояние перед повтором.");
    return joined;
  }

  // The membership is reported before `isWanted` is asked, so the caller learns of it even when
  // the dialog was closed during the sending. After that an accepted account goes on to the
  // conversation, and a pending one sees the notice in place of the form, or in a new dialog if
  // this one is gone.
  async function sendRequest(applicant: HTMLFormElement, note: unknown, isWanted = isShown): Promise<void> {
    const joined = await forms.send(applicant, () => join(note));
    onMembership(joined);
    if (!isWanted()) return;
    if (joined === "accepted") await onAccepted(isShown() ? closeEntry : undefined, isWanted);
    else if (isShown()) applicant.replaceWith(elementOf(pending));
    else modal(title, pending);
  }

  createFormRun(notice)("#joinForm", async ({ note }) => {
    // On false nothing is sent here. The wish that was handed over keeps the form and the note,
    // and its `isWanted` is true throughout, because the dialog may be gone by the time it runs.
    if (!needProfile(() => sendRequest(form, note, () => true))) return;
    status.textContent = "Отправляем…";
    await sendRequest(form, note);
  });
  return true;
}
