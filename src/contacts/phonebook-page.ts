import { openPageAccount, type PageAccount } from "../frame/page-account";
import { unheard } from "../kit/faults";
import { readFresh } from "../kit/fresh-read";
import { createLifetime, endWithPage } from "../kit/lifetime";
import { partsOf } from "../kit/parts";
import { isRecord, messageOf } from "../kit/records";
import { createContactCalls } from "./contact-calls";
import { openMemberChat } from "./member-chat";
import { collectPhonebookMatches, type PhonebookMatch } from "./phonebook-batches";
import { readPhonebookWithCache } from "./phonebook-cache";
import { matchPhonebookWithCache } from "./phonebook-members";
import { mountPhonebook } from "./phonebook-screen";
import { openPhonebookSmsInvite } from "./phonebook-sms-invite";
import { watchPhonebookChanges } from "./phonebook-watch";

function readMatch(value: unknown): PhonebookMatch[] {
  if (!Array.isArray(value) || typeof value[0] !== "string") return [];
  const member: unknown = value[1];
  if (member === null) return [[value[0], null]];
  return isRecord(member) && typeof member.id === "string" ? [[value[0], { id: member.id }]] : [];
}

function readMatches(reply: unknown): PhonebookMatch[] {
  if (!Array.isArray(reply)) throw new Error("Не удалось проверить участников QUILBA");
  return reply.flatMap(readMatch);
}

/** The page of contacts inside the Android app. It shows the phone's own address book, whoever is signed in. */
export function openPhonebook(plugin: QuilbaPhoneContacts): void {
  const part = partsOf(document);
  const life = createLifetime();
  endWithPage(life);
  const isCurrent = () => !life.ended;
  let opening: Promise<PageAccount> | undefined;

  /** Reads the account. The address book can be shown without it, so after a failure the next call tries again. */
  async function getAccount(): Promise<PageAccount> {
    opening ??= openPageAccount();
    opening.catch(() => {
      opening = undefined;
    });
    return opening;
  }

  /**
   * Reads the account from the server. After a time without the server, writing is blocked until a read has
   * succeeded.
   */
  async function reachServer(): Promise<PageAccount> {
    const account = await getAccount();
    await readFresh("me", account.owner).catch((error: unknown) => {
      account.leaveIfSignedOut(error);
      throw error;
    });
    return account;
  }

  function tell(text: string): void {
    part("#status").textContent = text;
  }

  async function writeTo(peer: string): Promise<void> {
    tell("Открываем…");
    const account = await getAccount().catch(() => {
      throw new Error("Не удалось определить аккаунт. Подключитесь к сети и повторите.");
    });
    await openMemberChat(account, peer);
  }

  // opened at once, because the page must notice a change of the account and receive calls
  getAccount()
    .then((account) => createContactCalls({ ...account, tell }).ready())
    .catch(unheard);
  for (const selector of ["#form", "#contactSearchForm", ".contact-tools"]) part(selector).hidden = true;
  // marks the page by a class: a style with `:has()` would be recalculated for every row
  part("#main").classList.add("of-phone");
  const greet = () => tell("Контакты вашего телефона");
  greet();
  // Back can revive the page in its old state
  life.listen(window, "pageshow", greet);
  void mountPhonebook({
    root: part("#list"),
    isCurrent,
    readContacts: (onPreview) => readPhonebookWithCache({ plugin, onPreview }),
    matchContacts: (contacts, onBatch, { mayKeep }) =>
      matchPhonebookWithCache({
        contacts,
        onBatch,
        isCurrent,
        mayKeep,
        async match(emit) {
          const { api } = await reachServer();
          return collectPhonebookMatches({
            contacts,
            onBatch: emit,
            isCurrent,
            requestBatch: async (batch) => readMatches(await api("address-book/phone-members", { contacts: batch })),
          });
        },
      }),
    onMessage: ({ id }) => void writeTo(id).catch((error: unknown) => tell(messageOf(error, "Не удалось открыть чат"))),
    onInvite: (entry) => void openPhonebookSmsInvite(entry, { isCurrent }),
    onReady(view) {
      life.own(view.destroy);
      life.own(watchPhonebookChanges({ plugin, onChange: view.reload }));
      // checks the entries that couldn't be checked without a network
      life.listen(window, "online", async () => {
        await reachServer().catch(unheard);
        await view.reload();
      });
    },
  });
}
