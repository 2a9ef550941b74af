import { openPublicContactProfile } from "../account/demo-public-profile";
import { serveByEar } from "../forms/by-ear";
import { hasKeys } from "../forms/writing-line";
import { openPageAccount } from "../frame/page-account";
import { withDeadline } from "../kit/deadline";
import { ask } from "../kit/dialogs";
import { orElse, unheard } from "../kit/faults";
import { elementOf, html } from "../kit/html";
import { createLifetime, endWithPage } from "../kit/lifetime";
import { onDemand } from "../kit/on-demand";
import { partsOf } from "../kit/parts";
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

/**
 * The page of contacts. This module connects its parts: the address book, the list, the form and the actions of an
 * entry.
 */

const part = partsOf(document);
const main = part("#main");
const search = part<HTMLInputElement>("#search");
const life = createLifetime();
endWithPage(life);
serveByEar();
followConnectivity();

function tell(text: string): void {
  part("#status").textContent = text;
}

const loading = "Загружаем контакты…";
const unreachable = "Сервер сейчас недоступен. Изменить контакт можно, когда связь вернётся.";
let isLoading = false;

function startLoading(): void {
  isLoading = true;
  main.ariaBusy = "true";
  tell(loading);
}

/** Clears the status line, unless something else was written there meanwhile. */
function endLoading(): void {
  if (!isLoading) return;
  isLoading = false;
  main.ariaBusy = null;
  if (part("#status").textContent === loading) tell("");
}

async function startAddressBook(): Promise<void> {
  startLoading();
  const account = await openPageAccount();
  const { owner, api } = account;
  const book = createContactBook(account);
  let contacts: readonly AddressBookContact[] = [];
  let matches = new Map<string, AddressBookMatch>();
  /** When the shown list came from the server; 0 when it is an old copy. */
  let readAt = 0;
  const isRecent = () => Date.now() - readAt < 60_000;
  const edits = createTickets();

  function showContacts(next: readonly AddressBookContact[]): void {
    const before = new Map(contacts.map((contact) => [contact.id, contact]));
    contacts = next;
    // an entry whose number and address haven't changed is still the same member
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
      if (read.isFresh) form.follow(read.contacts);
    },
    showMembers(check) {
      if (Array.isArray(check)) return list.showMembers(matches, "unknown");
      matches = joinMatches(contacts, check);
      list.showMembers(matches, check.checked ? "checked" : "unknown");
    },
  });

  const page: ContactsPage = { ...account, book, tell, load, getContacts: () => contacts };

  /** Runs an action that nobody awaits, and shows its failure in the status line. */
  const runAndTell = async (work: () => Promise<unknown>): Promise<void> => {
    await work().catch((error: unknown) => tell(failureText(error, "Не удалось загрузить контакты.")));
  };

  async function reload(): Promise<void> {
    startLoading();
    await runAndTell(load);
    endLoading();
  }

  const form = mountContactForm({
    form: part("#form"),
    tell,
    async refresh() {
      const newest = await book.read();
      if (!newest.isFresh) throw new Error(unreachable);
      form.follow(newest.contacts);
    },
    save: book.save,
    async onSaved(saved) {
      const isNew = contacts.every(({ id }) => id !== saved.id);
      showContacts(isNew ? [...contacts, saved] : contacts.map((old) => (old.id === saved.id ? saved : old)));
      // the entry is already saved and shown, so a failed refresh loses nothing
      load().catch(unheard);
      // waits only briefly for the draft: a device that can't store now must not block the page
      const settled = async () => (await draft)?.flush();
      await withDeadline(1_000, settled, () => new Error("too late")).catch(unheard);
    },
  });

  const draft = bindContactFormDraft(part("#form"), part("#status"), owner);
  // while the list is still on its way, the form follows it when that has come
  void draft.then(() => isRecent() && form.follow(contacts));

  const actions: ContactActions = {
    ...createMemberActions(page),
    edit: (contact) =>
      runAndTell(async () => {
        // editing an old copy would undo changes that were saved since, also on other devices
        const press = edits.take();
        if (!isRecent()) await reload();
        if (!press.isCurrent()) return;
        const current = contacts.find(({ id }) => id === contact.id);
        if (!isRecent()) tell(unreachable);
        else if (current) await form.edit(current);
        else tell("Этого контакта уже нет в адресной книге.");
      }),
    delete: (contact) =>
      runAndTell(async () => {
        const isMeant = await ask({
          title: "Удалить контакт?",
          about: contact.name,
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
      runAndTell(() =>
        shareQuilbaInvite({
          device: isTriedOut() ? {} : navigator,
          isCurrent: () => contacts.some((contact) => contact.id === id),
        }),
      ),
    recheck: () => runAndTell(load),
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
  // Back can revive the page in its old state, with an old list or an expired session
  window.addEventListener("pageshow", ({ persisted }) => {
    if (persisted) void reload();
  });
  await reload();
  // if this code doesn't load, the initials stay
  const photos = await import("../account/peer-avatars").catch(orElse(null));
  photos?.createPeerAvatars({ getOwner: () => owner, selector: ":is(.member, [data-member]) > [data-peer-avatar]" });
}

part<HTMLFormElement>("#contactSearchForm").onsubmit = (event) => {
  event.preventDefault();
  search.dispatchEvent(new Event("input", { bubbles: true }));
  // closes the on-screen keyboard, so that the results are visible; with keys of one's own, one types on
  if (!hasKeys()) search.blur();
};
/** Inside the Android app, the page shows the phone's own address book instead. */
async function startPhonebook(plugin: QuilbaPhoneContacts): Promise<void> {
  window.quilbaBack = async () => location.replace("/app#chats");
  const { openPhonebook } = await onDemand(import("./phonebook-page"));
  openPhonebook(plugin);
}

const phone = window.QuilbaPlugins?.PhoneContacts;
(phone ? startPhonebook(phone) : startAddressBook()).catch((error: unknown) => {
  endLoading();
  tell(messageOf(error, "Сначала войдите в QUILBA на главной странице."));
});
