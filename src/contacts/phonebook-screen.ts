import { mountLongList } from "../forms/long-list";
import { elementsOf, html, type Markup } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import { partsOf } from "../kit/parts";
import { messageOf, statusOf } from "../kit/records";
import { sameData } from "../kit/same-data";
import { createTickets } from "../kit/ticket";
import { phonebookAction } from "./demo-phonebook-action";
import { numberDigits, numberSearch } from "./number-search";
import type { PhonebookMatch, PhonebookMember } from "./phonebook-batches";
import type { PhonebookReadResult } from "./phonebook-cache";
import { createPhonebookIndex, type PhonebookEntry } from "./phonebook-index";
import { phonebookSimActions } from "./phonebook-sim-actions";

export interface PhonebookView {
  /** Searches again for the text in the field. */
  refreshSearch(): void;
  /** Reads the phone's address book again without a press by the user, so valid results are kept. */
  reload(): Promise<void>;
  destroy(): void;
}

export interface PhonebookScreenOptions {
  root: HTMLElement;
  /** `onPreview` takes an older copy if that arrives before the phone's answer. */
  readContacts: (onPreview?: (result: PhonebookReadResult) => void) => Promise<PhonebookReadResult>;
  /** Finds the members. `onBatch` returns false when the result isn't needed any more. */
  matchContacts?: (
    entries: readonly PhonebookEntry[],
    onBatch: (matches: readonly PhonebookMatch[]) => boolean,
    /** `mayKeep` accepts a result from the last minutes, because the user hasn't asked for a new one. */
    options: { mayKeep: boolean },
  ) => Promise<readonly PhonebookMatch[]>;
  isCurrent?: () => boolean;
  onMessage: (member: PhonebookMember) => void;
  onInvite: (entry: PhonebookEntry) => void;
  /** Called before the first read. */
  onReady?: (view: PhonebookView) => void;
}

const rowHeight = 128;
const noCheck = " · Проверка QUILBA недоступна";

const screen = html`<form class="inbox-search" role="search"><input type="search" autocomplete="off" enterkeyhint="search" maxlength="200" placeholder="Имя или номер телефона"><button class="icon-only" data-icon="search" type="submit" aria-label="Найти контакт телефона"></button></form>
  <button class="icon-only" data-icon="refresh" type="button">Обновить контакты</button>
  <p class="count" role="status">Читаем контакты телефона…</p>
  <div class="phonebook" tabindex="0" role="group"><div></div></div>`;

/** Explains what is missing in the list. */
function restOf({ complete, permission, cached, readFailed }: PhonebookReadResult): string {
  if (permission === "limited")
    return " · Доступны только выбранные контакты. Чтобы видеть всю книгу, разрешите полный доступ к контактам в настройках iPhone.";
  if (readFailed) return " · Сохранённая копия · обновление телефона пока недоступно";
  if (cached) return " · Сохранённая копия, обновляем…";
  return complete ? "" : " · Телефон передал только часть контактов. Обновите список.";
}

/**
 * The key of each row. It is the phone's own id if that is unique, because it stays the same when the address book
 * changes.
 */
const rowIds = new WeakMap<PhonebookEntry, string>();

function nameRows(entries: readonly PhonebookEntry[]): void {
  const known = new Set([""]);
  for (const entry of entries) {
    const { key, deviceId } = entry;
    rowIds.set(entry, known.has(deviceId) ? key : `id ${deviceId}`);
    known.add(deviceId);
  }
}

/** Shows the phone's address book: every entry, whether it is a member, and how to reach it. */
export async function mountPhonebook({
  root,
  readContacts,
  matchContacts,
  isCurrent = () => true,
  onMessage,
  onInvite,
  onReady,
}: PhonebookScreenOptions): Promise<PhonebookView> {
  const life = createLifetime();
  const lookups = createTickets();
  root.replaceChildren(...elementsOf(screen));
  const part = partsOf(root);
  const form = part<HTMLFormElement>("form");
  const field = part<HTMLInputElement>("input");
  const refresh = part<HTMLButtonElement>("[data-icon=refresh]");
  const status = part("[role=status]");
  const area = part(".phonebook");

  let book = createPhonebookIndex([]);
  /** The phone's last answer; null before the first one and after a refusal. */
  let shown: PhonebookReadResult | null = null;
  let matches = new Map<string, PhonebookMember | null>();
  let isMatching = false;
  /** The server's text when it allows no more searches today. A press on the button asks it all the same. */
  let refusal = "";
  let isReading = false;
  let wanted: { isPressed: boolean } | null = null;
  let found: readonly PhonebookEntry[] = [];
  /** Tells whether a number matches the search; null when the search isn't for a number. */
  let isSearched: ReturnType<typeof numberSearch> = null;

  const isChecking = () => matchContacts !== undefined && (isReading || isMatching);
  const isLive = () => !life.ended && area.isConnected && isCurrent();

  function showStatus(text: string): void {
    if (status.textContent !== text) status.textContent = text;
  }

  function row(entry: PhonebookEntry): Markup {
    const { key, name, phones, emails } = entry;
    const { label, status, disabled, member } = phonebookAction(matches, key, isChecking());
    const meant = isSearched && phones.find((phone) => isSearched?.(numberDigits(phone)));
    const address = meant || phones[0] || emails[0];
    const off = disabled && html` disabled title="Обновите контакты после восстановления соединения"`;
    return html`<div class="phone-contact${member && " member"}" data-key="${key}"><div><b id="phone-${key}" dir="auto">${name || phones[0] || "Контакт без имени"}</b><span>${address || "Без номера"}</span><small title="${status}">${status}</small>${address && phonebookSimActions(address)}</div><button class="secondary" type="button" aria-describedby="phone-${key}"${off}>${label}</button></div>`;
  }

  const list = mountLongList<PhonebookEntry>({
    list: part(".phonebook > div"),
    scroller: area,
    rowHeight,
    attribute: "data-key",
    life,
    key: (entry) => rowIds.get(entry) ?? entry.key,
    draw: row,
  });

  function tellFound(more: string): void {
    if (shown) showStatus(`Контактов: ${book.size} · найдено: ${found.length}${restOf(shown)}${more}`);
  }

  /** Shows the matching entries. A new search begins at the top; otherwise the scroll position stays. */
  function filter({ isSearch = false } = {}): void {
    if (!shown || !isLive()) return;
    isSearched = numberSearch(field.value);
    found = book.search(field.value);
    // the list comes first, because it measures the page: earlier changes would cost a second layout
    list.set(found, { isOther: isSearch });
    const isLimited = shown.permission === "limited";
    field.ariaLabel = isLimited ? "Поиск по разрешённым контактам" : "Поиск по всей телефонной книге";
    area.ariaLabel = isLimited ? "Разрешённые контакты телефона" : "Все контакты телефона";
    tellFound(refusal && `${noCheck}. ${refusal}`);
  }

  const drawRows = () => list.set(found);

  /** Shows the phone's answer, and returns whether the address book has changed. */
  function showBook(result: PhonebookReadResult): boolean {
    const isNew = !shown || !sameData(shown.contacts, result.contacts);
    if (isNew) {
      book = createPhonebookIndex(result.contacts);
      nameRows(book.search());
      matches = new Map();
    }
    shown = result;
    filter();
    return isNew;
  }

  function showFailure(error: unknown): void {
    shown = null;
    lookups.expire();
    isMatching = false;
    book = createPhonebookIndex([]);
    matches = new Map();
    found = [];
    drawRows();
    showStatus(messageOf(error, "Не удалось прочитать контакты телефона"));
  }

  async function findMembers(mayKeep: boolean): Promise<void> {
    if (!matchContacts) return;
    const lookup = lookups.take();
    const isWanted = () => lookup.isCurrent() && isLive();
    const answered = new Set<string>();
    function onBatch(batch: readonly PhonebookMatch[]): boolean {
      if (!isWanted()) return false;
      for (const [key, member] of batch) {
        answered.add(key);
        matches.set(key, member);
      }
      drawRows();
      return true;
    }
    isMatching = true;
    drawRows();
    try {
      const all = await matchContacts(book.search(), onBatch, { mayKeep });
      if (!isWanted()) return;
      matches = new Map(all);
      if (refusal) {
        refusal = "";
        tellFound("");
      }
    } catch (error) {
      if (!isWanted()) return;
      refusal = statusOf(error) === 429 ? messageOf(error) : "";
      // people who weren't members before may have joined since, so they are checked again
      for (const [key, member] of matches) if (!member && !answered.has(key)) matches.delete(key);
      tellFound(refusal ? `${noCheck}. ${refusal}` : noCheck);
    }
    isMatching = false;
    drawRows();
  }

  async function reload(isPressed: boolean): Promise<void> {
    if (!isLive()) return;
    if (isPressed || !shown) {
      refresh.disabled = true;
      showStatus(shown ? "Обновляем контакты телефона…" : "Читаем контакты телефона…");
    }
    if (isReading) {
      wanted = { isPressed: isPressed || wanted?.isPressed === true };
      return;
    }
    isReading = true;
    let isNew = false;
    try {
      // the list on the screen is never older than the device's copy
      const result = await readContacts(shown ? undefined : (copy) => isLive() && isReading && showBook(copy));
      if (isLive()) isNew = showBook(result);
    } catch (error) {
      if (isLive()) showFailure(error);
    }
    isReading = false;
    refresh.disabled = false;
    if (isLive()) {
      // a running search for the same numbers is still valid
      if (shown && (isNew || isPressed || !(isMatching || refusal))) await findMembers(!isPressed);
      else drawRows();
    }
    const next = wanted;
    wanted = null;
    if (next) setTimeout(reload, 0, next.isPressed);
  }

  form.onsubmit = (event) => {
    event.preventDefault();
    filter({ isSearch: true });
    // closes the on-screen keyboard, so that the results are visible
    field.blur();
  };
  field.oninput = () => filter({ isSearch: true });
  refresh.onclick = () => reload(true);
  area.onclick = ({ target }) => {
    const button = target instanceof Element ? target.closest("button") : null;
    const key = button?.closest<HTMLElement>("[data-key]")?.dataset.key;
    const entry = book.search()[Number(key)];
    if (!button || !entry || !isLive()) return;
    const { disabled, retry, member } = phonebookAction(matches, entry.key, isChecking());
    // a check that has just begun may not be visible on the button yet
    if (disabled) return;
    if (retry) void reload(true);
    else if (member) onMessage(member);
    else onInvite(entry);
  };

  const view: PhonebookView = {
    refreshSearch: () => filter({ isSearch: true }),
    reload: () => reload(false),
    destroy: life.end,
  };
  onReady?.(view);
  await reload(false);
  return view;
}
