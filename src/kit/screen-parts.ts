import { html, type Markup } from "./html";

/** Markup that many screens share. */

export const head = (title: string, button?: Markup): Markup =>
  html`<div class="page-head"><h1>${title}</h1>${button}</div>`;

export const showEmpty = (title: string, body: string): Markup =>
  html`<div class="empty"><h2>${title}</h2><p>${body}</p></div>`;

export const loadingText = "Загружаем…";

/** How many messages wait behind a row or a button. */
export const unreadBadge = (count: number): Markup | "" =>
  count > 0
    ? html`<span class="unread" aria-label="Непрочитанных сообщений: ${count}">${count > 9999 ? "9999+" : count}</span>`
    : "";

/** Says that something loads: a ring and words, below the title of a whole screen. */
export const loading = (text = loadingText, title?: string | null): Markup =>
  html`<div aria-busy="true">${title && head(title)}<p role="status">${text}</p></div>`;
