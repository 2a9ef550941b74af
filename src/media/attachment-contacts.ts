/*
 * Fetches the address book into a view as a list of buttons with a search field, and hands the
 * contact behind a clicked button to the caller. Entries without a name are dropped before
 * drawing. From then on the contacts, their buttons and their search texts are matched by
 * position, so all three must keep the same order and length. Searching therefore hides rows and
 * doesn't remove them.
 */
import type { App } from "../app/app";
import { fill, html } from "../kit/html";
import { isRecord } from "../kit/records";

export interface AttachmentContactsOptions {
  api: App["api"];
  view: HTMLElement;
  tell: (text: string) => void;
  isCurrent: () => boolean;
  onChosen: (contact: Record<string, unknown>) => void;
}

const readContacts = (reply: unknown): Record<string, unknown>[] =>
  Array.isArray(reply) ? reply.filter(isRecord).filter(({ name }) => typeof name === "string" && name) : [];

/**
 * The line break keeps a query from matching across the end of a name and the start of a phone
 * number. A missing phone or email joins as an empty string.
 */
const searchable = ({ name, phone, email }: Record<string, unknown>) =>
  [name, phone, email].join("\n").toLocaleLowerCase("ru");

/** Lets the user choose somebody from the address book. */
export async function showContacts({ api, view, tell, isCurrent, onChosen }: AttachmentContactsOptions): Promise<void> {
  fill(view, html``);
  tell("Загружаем контакты…");
  const contacts = readContacts(await api("address-book"));
  // The conversation may have been left while the request was running, and the view must not be
  // drawn over then.
  if (!isCurrent()) return;
  const isEmpty = contacts.length === 0;
  const search = html`<div class="inbox-search"><input type="search" placeholder="Найти контакт" aria-label="Найти контакт" autocomplete="off"></div>`;
  fill(
    view,
    html`${!isEmpty && search}<div class="attach-contacts">${contacts.map(
      ({ name }) => html`<button class="choice" type="button">${String(name)}</button>`,
    )}<p${!isEmpty && html` hidden`}>Контактов не найдено</p></div>`,
  );
  tell(isEmpty ? "" : "Выберите контакт. Имя, телефон и почта добавятся в черновик; отправка — стрелкой.");

  const rows = [...view.querySelectorAll<HTMLElement>(".choice")];
  const field = view.querySelector("input");
  const nobody = view.querySelector("p");
  const texts = contacts.map(searchable);
  if (field)
    field.oninput = () => {
      // An empty query is contained in every text, so clearing the field shows all rows again.
      const wanted = field.value.trim().toLocaleLowerCase("ru");
      for (const [index, row] of rows.entries()) row.hidden = !texts[index]?.includes(wanted);
      if (nobody) nobody.hidden = rows.some((row) => !row.hidden);
    };
  for (const [index, row] of rows.entries())
    row.onclick = () => {
      const contact = contacts[index];
      if (contact) onChosen(contact);
    };
}
