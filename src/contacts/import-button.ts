/*
 * Adds a button that brings contacts into the address book in bulk, from the browser's contact
 * picker where there is one and otherwise from a vCard file. Both sources become the same kind of
 * rows and meet in importRows, which filters them and chooses between the demo book and the
 * server, the latter after a confirmation. Either import runs inside runImport, which disables the
 * button until the work has ended. Results and failures come out as text through tell.
 */
import { parsePhoneNumberFromString } from "libphonenumber-js/min";
import type { PageAccount } from "../frame/page-account";
import { askBeforeLeaving } from "../kit/ask-before-leaving";
import { onFileChosen } from "../kit/chosen-file";
import { ask } from "../kit/dialogs";
import { unheard } from "../kit/faults";
import { counted } from "../kit/formats";
import { readFresh } from "../kit/fresh-read";
import { elementsOf, html } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import { isAbort, isRecord, messageOf } from "../kit/records";
import { writeUnconfirmed } from "../kit/request-json";
import { keepScreenOn } from "../media/keep-screen-on";
import { isPageOffline, whenOnline } from "../offline/connectivity";
import { readContact, readContacts } from "./address-book";
import { isTriedOut } from "./contact-book";
import { canBeReached, importContacts } from "./contact-import";
import { type ImportRow, parseContactVcards, readVcardText } from "./contact-vcard-import";
import type { ContactsPage } from "./contacts-page";
import { demoContactBook } from "./demo-contact-book";

/** The country code of the user's own number, for numbers that were written without one. */
async function readOwnCountryCode({ api }: Pick<PageAccount, "api">): Promise<string> {
  const identity = await api("public-identity");
  const phone = isRecord(identity) && typeof identity.phone === "string" ? identity.phone : "";
  // Without a phone that can be parsed, the code falls back to +7; a number such as +49 30 123456
  // gives +49. A failed request isn't caught here, so it stops the import before the first entry
  // is saved.
  return `+${parsePhoneNumberFromString(phone)?.countryCallingCode ?? "7"}`;
}

const mostBytes = 5 * 1024 * 1024;
const mostRows = 2000;

const noPicker =
  "В этом приложении прямой доступ к контактам пока не поддерживается. Экспортируйте контакты телефона в файл .vcf и выберите его здесь.";

/** A broken card without any readable text. */
const isBlank = (row: ImportRow): boolean => Object.values(row).every((text) => text.trim() === "");

async function confirm(count: number): Promise<boolean> {
  return ask({
    title: "Импортировать контакты?",
    text: `Сохранить ${counted(count, ["контакт", "контакта", "контактов"])} в вашей адресной книге QUILBA? Имена, телефоны и почта будут переданы на сервер; другим пользователям не публикуются.`,
    yes: "Сохранить",
  });
}

/** "Импорт с телефона": imports from the phone's own contact picker, or from a file that the phone has exported. */
export function mountImportButton({ owner, api, tell, load }: ContactsPage, tools: HTMLElement): void {
  const [button, chooser] = elementsOf(html`
    <button class="invite-row" data-icon="import" type="button"><span class="glyph">☷ </span>Импорт с телефона</button>
    <input type="file" accept=".vcf,text/vcard" hidden>`) as [HTMLButtonElement, HTMLInputElement];
  // The tools element must already stand in its parent when this runs, because the busy mark is
  // set on that parent.
  const main = tools.parentElement as HTMLElement;
  tools.append(button, chooser);

  async function save(entry: object): Promise<void> {
    // A reply that can't be read as a contact is treated like a failure, since nothing then proves
    // that the entry was stored.
    if (!readContact(await api("address-book", { action: "save", ...entry }))) throw new Error(writeUnconfirmed);
  }

  function showProgress(done: number, count: number): void {
    const words = `Импортируем контакты: ${done} из ${count}`;
    main.ariaBusy = "true";
    tell(isPageOffline() ? `${words} · ждём связь` : words);
  }

  async function saveAll(rows: readonly ImportRow[], broken: number): Promise<string> {
    showProgress(0, rows.length);
    // an old copy may lack recent entries, which would then be imported twice
    const [book, countryCode] = await Promise.all([readFresh("address-book", owner), readOwnCountryCode({ api })]);
    async function onProgress(done: number): Promise<void> {
      showProgress(done, rows.length);
      // The progress promise settles once the connection is back, so an import that awaits it
      // pauses offline instead of failing entry after entry.
      await whenOnline();
    }
    const contacts = readContacts(book);
    const { imported, failed } = await importContacts({ rows, contacts, countryCode, save, onProgress });
    // Blank cards from the file are added to the failed saves: with 2 failed and 1 blank, the text
    // says 3 errors.
    return `Импортировано: ${imported}. Ошибок: ${failed + broken}. Приглашения не отправлялись.`;
  }

  async function tryOut(rows: readonly ImportRow[]): Promise<string> {
    await load();
    const { added, updated, skipped } = await demoContactBook.importBatch(rows, await readOwnCountryCode({ api }));
    return `Добавлено: ${added}. Обновлено: ${updated}. Без изменений: ${skipped}. Сохранено в демо.`;
  }

  /**
   * Runs an import. Thousands of entries on a slow line take an hour, so the screen stays on and leaving the page
   * needs a confirmation.
   */
  async function runImport(work: () => Promise<string>): Promise<void> {
    const life = createLifetime();
    askBeforeLeaving(life);
    void keepScreenOn(life);
    button.disabled = true;
    try {
      const result = await work();
      // Screen readers may hold back news from a busy region, so the mark goes before the result
      // is told.
      main.ariaBusy = null;
      tell(result);
      // the entries are saved, so a failed refresh loses nothing
      load().catch(unheard);
    } finally {
      main.ariaBusy = null;
      button.disabled = false;
      life.end();
    }
  }

  async function importRows(all: readonly ImportRow[]): Promise<void> {
    const rows = all.filter(canBeReached);
    if (rows.length === 0) return tell("Нет контактов с телефоном или почтой.");
    if (isTriedOut()) return runImport(() => tryOut(rows));
    // The limit counts the rows left by the filter: a file of 2500 cards with 1900 reachable ones
    // passes, and exactly 2000 do too.
    if (rows.length > mostRows) return tell("Можно импортировать до 2000 контактов.");
    if (await confirm(rows.length)) await runImport(() => saveAll(rows, all.filter(isBlank).length));
  }

  async function importFromPicker(contacts: NonNullable<Navigator["contacts"]>): Promise<void> {
    // Closing the picker rejects with an abort, which becomes an empty choice and so the message
    // about cancelling; other errors go on to the button's handler.
    const chosen = await contacts.select(["name", "tel", "email"], { multiple: true }).catch((error: unknown) => {
      if (isAbort(error)) return [];
      throw error;
    });
    if (chosen.length === 0) return tell("Импорт отменён.");
    const first = (values: string[] | undefined) => values?.[0] ?? "";
    const rows = chosen.map(({ name, tel, email }) => ({ name: first(name), phone: first(tel), email: first(email) }));
    await importRows(rows.map((row) => ({ ...row, comment: "", info: "" })));
  }

  button.onclick = () => {
    if (navigator.contacts)
      return importFromPicker(navigator.contacts).catch((error: unknown) =>
        tell(`Не удалось открыть контакты: ${messageOf(error)}`),
      );
    tell(noPicker);
    // Browsers open a file dialog from script only in response to a user's action, so the click
    // follows without any await.
    return chooser.click();
  };
  onFileChosen(chooser, async (file) => {
    // Checked before the file is read into memory; a file of exactly 5,242,880 bytes still passes.
    if (file.size > mostBytes) return tell("Файл контактов до 5 МБ.");
    await file
      .arrayBuffer()
      .then((bytes) => importRows(parseContactVcards(readVcardText(bytes))))
      .catch((error: unknown) => tell(messageOf(error)));
  });
}
