import { openPublicContactProfile } from "../account/demo-public-profile";
import { openPageAccount } from "../frame/page-account";
import { withDeadline } from "../kit/deadline";
import { ask } from "../kit/dialogs";
import { orElse, unheard } from "../kit/faults";
import { elementOf, html } from "../kit/html";
import { createLifetime, endWithPage } from "../kit/lifetime";
import { onDemand } from "../kit/on-demand";
import { messageOf } from "../kit/records";
import { failureText } from "../kit/request-json";
import { createTickets } from "../kit/ticket";
import { followConnectivity } from "../offline/connectivity";
import type { AddressBookContact, AddressBookMatch } from "./address-book";
import { mountContactForm } from "./address-book-form";
import { createContactBook, isTriedOut } from "./contact-book";
import { mountContactList } from "./contact-list";
import { createContactLoader } from "./contact-loader";
import { createMemberCheck, joinMatches } from "./contact-members";
import type { ContactActions } from "./contact-menu";
import type { ContactsPage } from "./contacts-page";
import { bindContactFormDraft } from "./demo-contact-form-draft";
import { shareQuilbaInvite } from "./demo-contact-invite";
import { mountMemberSearch } from "./demo-member-search";
import { mountImportButton } from "./import-button";
import { createMemberActions } from "./member-actions";
import { openMemberChat } from "./member-chat";
import { openSavedContact } from "./saved-contact";

/** The page of contacts puts its parts together: the book, its list, the form, and what one can do with an entry. */

const part = <Kind extends HTMLElement = HTMLElement>(selector: string) => document.querySelector(selector) as Kind;
const main = part("#main");
const search = part<HTMLInputElement>("#search");
const life = createLifetime();
endWithPage(life);
followConnectivity();

function tell(text: string): void {
  part("#status").textContent = text;
}

const loading = "Загружаем контакты…";
let isLoading = false;

function startLoading(): void {
  isLoading = true;
  main.ariaBusy = "true";
  tell(loading);
}

/** What was told since stays. */
function endLoading(): void {
  if (!isLoading) return;
  isLoading = false;
  main.ariaBusy = null;
  if (part("#status").textContent === loading) tell("");
}

async function start(): Promise<void> {
  startLoading();
  const account = await openPageAccount();
  const { owner, api } = account;
  const book = createContactBook(account);
  let contacts: readonly AddressBookContact[] = [];
  let matches = new Map<string, AddressBookMatch>();
  /** When the server itself told what is shown; 0: this is an old copy. */
  let readAt = 0;
  const isRecent = () => Date.now() - readAt < 60_000;
  const edits = createTickets();

  function showContacts(next: readonly AddressBookContact[]): void {
    const before = new Map(contacts.map((contact) => [contact.id, contact]));
    contacts = next;
    // who is known by the same number and address is still the same
    const known = next.filter(({ id, phone, email }) => {
      const old = before.get(id);
      return old?.phone === phone && old.email === email;
    });
    matches = new Map(known.flatMap(({ id }) => (matches.has(id) ? [[id, matches.get(id) as AddressBookMatch]] : [])));
    list.showContacts(contacts);
    list.showMembers(matches, "checking");
  }

  const load = createContactLoader({
    readContacts: book.read,
    readMembers: createMemberCheck(account),
    showContacts(read) {
      readAt = read.isFresh ? Date.now() : 0;
      endLoading();
      showContacts(read.contacts);
    },
    showMembers(check) {
      if (Array.isArray(check)) return list.showMembers(matches, "unknown");
      matches = joinMatches(contacts, check);
      list.showMembers(matches, check.checked ? "checked" : "unknown");
    },
  });

  const page: ContactsPage = { ...account, book, tell, load, getContacts: () => contacts };

  /** For what nobody waits for: a failure is told. */
  const run = async (work: () => Promise<unknown>): Promise<void> => {
    await work().catch((error: unknown) => tell(failureText(error, "Не удалось загрузить контакты.")));
  };

  async function reload(): Promise<void> {
    startLoading();
    await run(load);
    endLoading();
  }

  const form = mountContactForm({
    form: part("#form"),
    tell,
    save: book.save,
    async onSaved(saved) {
      const isNew = contacts.every(({ id }) => id !== saved.id);
      showContacts(isNew ? [...contacts, saved] : contacts.map((old) => (old.id === saved.id ? saved : old)));
      // it is saved and shown: when the list can't be read again, nothing is missing
      load().catch(unheard);
      // a device that stores nothing now holds up nobody
      const settled = async () => (await draft)?.flush();
      await withDeadline(1_000, settled, () => new Error("too late")).catch(unheard);
    },
  });

  const draft = bindContactFormDraft(part("#form"), part("#status"), owner);

  const actions: ContactActions = {
    ...createMemberActions(page),
    edit: (contact) =>
      run(async () => {
        // an old copy that is written back undoes what was saved since, on another device too
        const press = edits.take();
        if (!isRecent()) await reload();
        if (!press.isCurrent()) return;
        const current = contacts.find(({ id }) => id === contact.id);
        if (!isRecent()) tell("Сервер сейчас недоступен. Изменить контакт можно, когда связь вернётся.");
        else if (current) form.edit(current);
        else tell("Этого контакта уже нет в адресной книге.");
      }),
    delete: (contact) =>
      run(async () => {
        const isMeant = await ask({
          title: "Удалить контакт?",
          text: "Удалить этот контакт только из QUILBA?",
          yes: "Удалить",
          isHarmful: true,
        });
        if (!isMeant) return;
        tell("Удаляем…");
        await book.remove(contact.id);
        form.forget(contact.id);
        showContacts(contacts.filter(({ id }) => id !== contact.id));
        tell("Контакт удалён.");
        load().catch(unheard);
      }),
    invite: ({ id }) =>
      run(() =>
        shareQuilbaInvite({
          device: isTriedOut() ? {} : navigator,
          isCurrent: () => contacts.some((contact) => contact.id === id),
        }),
      ),
    recheck: () => run(load),
  };

  const openProfile = (peer: string, isCurrent: () => boolean) => {
    void openPublicContactProfile({
      peer,
      isCurrent,
      read: (path, options) => api(path, undefined, owner, options),
    });
  };
  const list = mountContactList({
    root: part("#list"),
    scroller: main,
    search,
    actions,
    life,
    open: (row) => openSavedContact(row, openProfile),
  });
  mountMemberSearch({
    account,
    search,
    list: part("#list"),
    scroller: main,
    life,
    openProfile,
    write: (peer) => openMemberChat(account, peer),
  });

  const add = elementOf(
    html`<button class="invite-row" type="button"><span class="glyph">＋ </span>Добавить контакт</button>`,
  );
  add.onclick = form.add;
  part(".contact-tools").append(add);
  mountImportButton(page, part(".contact-tools"));

  window.quilbaBack = async () => location.replace("/app#chats");
  window.addEventListener("quilba-online", () => {
    if (!readAt) load().catch(unheard);
  });
  // Back can revive the page just as it was left, with an old list, and for an account whose session has ended since
  window.addEventListener("pageshow", ({ persisted }) => {
    if (persisted) void reload();
  });
  await reload();
  // without their code the initials stay
  const photos = await import("../account/peer-avatars").catch(orElse(null));
  photos?.createPeerAvatars({ getOwner: () => owner, selector: ":is(.member, [data-member]) > [data-peer-avatar]" });
}

part<HTMLFormElement>("#contactSearchForm").onsubmit = (event) => {
  event.preventDefault();
  search.dispatchEvent(new Event("input", { bubbles: true }));
  // the on-screen keyboard makes room for what was found
  search.blur();
};
/** Inside the Android app the phone's own book takes the place of this one. */
async function startPhonebook(plugin: QuilbaPhoneContacts): Promise<void> {
  window.quilbaBack = async () => location.replace("/app#chats");
  const { openPhonebook } = await onDemand(import("./phonebook-page"));
  openPhonebook(plugin);
}

const phone = window.QuilbaPlugins?.PhoneContacts;
(phone ? startPhonebook(phone) : start()).catch((error: unknown) => {
  endLoading();
  tell(messageOf(error, "Сначала войдите в QUILBA на главной странице."));
});
