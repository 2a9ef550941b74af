/*
 * Shows what clients hold in bonus points, certificates and packages, with forms to issue a wallet
 * and to add to it or spend from it. `draw` reads wallets and moves from the raw `view.loyalty`;
 * `bind` sends the forms and the freeze button to the service. The kind of a wallet decides the
 * unit of its numbers: certificates are counted in kopecks, though people type rubles, while the
 * other kinds go as typed. So each amount on its way out passes through `amountOf` with the right
 * kind, and each one shown passes through `walletAmount`.
 */
import type { Choice } from "../forms/choice-field";
import { shortDate } from "../kit/formats";
import { html, type Markup } from "../kit/html";
import { isRecord, recordsOf, textOf } from "../kit/records";
import { serverNow } from "../kit/server-time";
import { about, choice, deeds, fact, input, longTable, moment, noRecords, state, sum, table, what } from "./crm-parts";
import type { CrmPage, CrmPart } from "./crm-sections";
import { type CrmView, recordOptions } from "./crm-view";
import { type WalletKind, walletAmount, walletKinds, walletNames } from "./wallet-kinds";

/** What clients have got to spend in the salon: bonus points, certificates, packages of visits. */

interface LoyaltyWallet {
  id: string;
  client: string;
  kind: WalletKind;
  title: string;
  /** Whole points, kopecks or visits. */
  balance: number;
  /**
   * Milliseconds, as it is compared with the server's time.
   */
  expires: number;
  isFrozen: boolean;
}

interface LoyaltyMove {
  created: number;
  title: string;
  kind: WalletKind;
  /**
   * In the same unit as the balance of a wallet of that kind.
   */
  delta: number;
  reason: string;
}

/**
 * An unknown kind is treated as "bonus", so its amounts are not scaled as money and `walletNames`
 * has a name for it.
 */
const kindOf = (value: unknown): WalletKind => walletKinds.find((kind) => kind === value) ?? "bonus";

/**
 * A balance that is not a number becomes 0 here, so `walletAmount` never gets NaN.
 */
const readWallets = (reply: Record<string, unknown>): LoyaltyWallet[] =>
  recordsOf(reply.wallets).map(({ id, client, kind, title, balance, expires, status }) => ({
    id: textOf(id),
    client: textOf(client),
    kind: kindOf(kind),
    title: textOf(title),
    balance: Number(balance) || 0,
    expires: Number(expires),
    isFrozen: status === "frozen",
  }));

const readMoves = (reply: Record<string, unknown>): LoyaltyMove[] =>
  recordsOf(reply.moves).map(({ created, title, kind, delta, reason }) => ({
    created: Number(created),
    title: textOf(title),
    kind: kindOf(kind),
    delta: Number(delta) || 0,
    reason: textOf(reason),
  }));

function stateOf({ expires, isFrozen }: LoyaltyWallet): Markup {
  // Expiry is checked first and wins: a frozen package that has run out reads "Истёк", not
  // "Заморожен". The server's time is used, so a wrong clock on the device does not change the
  // state.
  if (expires < serverNow()) return state("expired", "Истёк");
  return isFrozen ? state("frozen", "Заморожен") : state("confirmed", "Действует");
}

const nameOf = ({ kind, title }: LoyaltyWallet): string => `${walletNames[kind]} · ${title}`;

/**
 * Only packages can be frozen. `data-value` holds the state to go to, not the present one: a
 * frozen package carries "active", and the handler sends that value on as it is.
 */
const freezing = ({ id, kind, isFrozen }: LoyaltyWallet): Markup | string =>
  kind === "package"
    ? html`<button class="text-button" type="button" data-wallet-state="${id}" ${about(id)} data-value="${isFrozen ? "active" : "frozen"}">${isFrozen ? "Разморозить" : "Заморозить"}</button>`
    : "";

/**
 * One field serves every kind, so its step is the finest of the units, one kopeck written as 0.01.
 */
const amountField = (name: string, label: string): Markup =>
  input(name, label, "number", html`required min="0.01" step="0.01"`, true);

const kindChoices = walletKinds.map((kind): Choice => [kind, walletNames[kind]]);

/**
 * The business is written into the form when it is drawn, and the handler reads it from there. A
 * wallet is therefore issued where the form was opened, even if another place has been chosen
 * since.
 */
const issueForm = (view: CrmView): Markup => html`<h3>Выпустить</h3>
  <p>Единицы: для сертификата — рубли; для бонусов — целые баллы; для абонемента — целые визиты.</p>
  <form id="create-wallet" data-business="${view.place.business}" data-once>${choice("client", "Клиент", recordOptions(view, "client"))}
    ${choice("kind", "Вид", kindChoices)}
    ${input("title", "Название", "text", html`required maxlength="120"`)}
    ${amountField("initial", "Количество / номинал")}${input("expires", "Действует до", "date", "required", true)}
    <button class="secondary">Выпустить</button></form>`;

/**
 * The amount is always typed as a positive number; the direction is in `action`, "debit" to spend
 * and "credit" to add. The options cover each wallet that was read, including expired and frozen
 * ones.
 */
const moveForm = (view: CrmView, wallets: readonly LoyaltyWallet[]): Markup => html`<h3>Начислить или погасить</h3>
  <form id="wallet-move" data-business="${view.place.business}" data-once>${choice(
    "wallet",
    "Счёт клиента",
    wallets.map((wallet) => [wallet.id, `${view.name(wallet.client)} · ${nameOf(wallet)}`]),
  )}
    ${choice(
      "action",
      "Операция",
      [
        ["debit", "Погасить"],
        ["credit", "Начислить / вернуть"],
      ],
      true,
    )}${amountField("quantity", "Количество / сумма")}
    ${input("reason", "Основание", "text", html`required maxlength="500"`)}
    <button class="secondary">Сохранить операцию</button></form>`;

const moveRow = ({ created, title, kind, delta, reason }: LoyaltyMove): Markup =>
  html`<tr>${fact(moment(created))}${what(title)}${sum(walletAmount(kind, delta))}${fact(reason)}</tr>`;

/** Rubles are typed, kopecks are sent. */
const amountOf = (kind: WalletKind, typed: unknown): number =>
  kind === "certificate" ? Math.round(Number(typed) * 100) : Number(typed);

function bind(page: CrmPage): void {
  const post = (path: string, body: object) => page.api(`beauty-crm/${path}`, body);

  page.forms({
    async "create-wallet"({ form, fields: { client, kind, title, initial, expires }, requestId }) {
      // `kind` is sent as chosen, and `kindOf` only narrows it for the conversion. A certificate
      // typed as 19.99 is sent as 1999: the product in floating point falls just short of that,
      // and rounding in `amountOf` puts it right.
      await post("wallet-create", {
        business: form.dataset.business,
        client,
        kind,
        title,
        id: requestId,
        initial: amountOf(kindOf(kind), initial),
        // until the end of that day, by the salon's clock
        expires: new Date(`${expires}T23:59:59`).getTime(),
      });
      return "Выпуск сохранён";
    },
    async "wallet-move"({ form, fields: { wallet, quantity, ...fields }, requestId }) {
      const { loyalty } = page.getView();
      // The form sends only the wallet's id, so its kind has to be looked up in the current view
      // before the amount can be converted.
      const known = isRecord(loyalty) && readWallets(loyalty).find(({ id }) => id === wallet);
      // Guessing a kind could change the sum a hundredfold: 500 rubles on a certificate, sent
      // unscaled, would mean 500 kopecks. Throwing here keeps the operation from being posted at
      // all.
      if (!known) throw new Error("Счёт клиента не найден. Выберите его ещё раз.");
      const { business } = form.dataset;
      // `fields` still holds the action and the reason. The wallet and the quantity were taken out
      // of it, so that the converted quantity is the only one sent.
      await post("wallet-move", {
        ...fields,
        business,
        wallet,
        quantity: amountOf(known.kind, quantity),
        id: requestId,
      });
      return "Операция сохранена";
    },
  });

  page.buttons({
    // The button's value is already the wanted status, so nothing is worked out here and no
    // question is asked first.
    async walletState(wallet, { dataset: { value: status } }) {
      await post("wallet-status", { business: page.getView().place.business, wallet, status });
    },
  });
}

export const loyaltyPanel: CrmPart = {
  draw(view) {
    // Without a loyalty reply the section is empty, rather than a form beside a list that was not
    // loaded.
    if (!isRecord(view.loyalty)) return html``;
    const wallets = readWallets(view.loyalty);
    // The form for issuing is drawn even with no wallets, as it makes the first one. The form for
    // operations needs a wallet to choose and appears only then.
    return html`<section class="card"><h2>Бонусы, сертификаты и абонементы</h2>
      <p>Учёт выпуска и погашения. Выпуск сертификата не подтверждает его оплату; поступление денег внесите в финансы отдельно.</p>
      ${longTable(
        "wallets",
        ["Клиент", "Тип / название", ">Остаток", "Срок", "Статус", ""],
        wallets,
        (wallet) =>
          html`<tr>${what(view.name(wallet.client), wallet.id)}${fact(nameOf(wallet), "", wallet.id)}${sum(walletAmount(wallet.kind, wallet.balance))}${fact(shortDate(wallet.expires), "Срок")}${fact(stateOf(wallet))}${deeds(freezing(wallet))}</tr>`,
      )}
      ${issueForm(view)}${wallets.length > 0 && moveForm(view, wallets)}
      <details><summary>Последние операции</summary>${table(["Дата", "Счёт", ">Движение", "Основание"], readMoves(view.loyalty).map(moveRow), noRecords)}</details></section>`;
  },
  bind,
};
