/*
 * Issues wallets to a salon's clients and moves their balances up and down. The balance is kept in
 * `crm_wallets`, and each change to it here goes with a row in `crm_wallet_moves`, so the two must
 * be written together. The first move is the amount issued, and it later limits what can be put
 * back on a certificate. Issuing and moving run through `once` under the key sent by the form, and
 * their checks come before the writes. Freezing is for packages only and stops debits, not
 * credits.
 */
import { randomUUID } from "node:crypto";
import type { Hono } from "hono";
import { type WalletKind, walletAmount, walletKinds, walletNames } from "../../src/beauty/wallet-kinds";
import { choiceOf, idOf, lastTime, neededText, readBody, wholeOf } from "../body";
import { oneOf } from "../database";
import { once } from "../once";
import { Refusal } from "../refusal";
import { insertRow, type Service } from "../service";
import type { Env } from "../session";
import { office, requireRole } from "./beauty-business";
import { noteChange } from "./crm-changes";
import { findClient, mostKopecks } from "./crm-payloads";

/** The bonus points, certificates and packages of visits that a salon has given to its clients. */
export const tables = `
  create table if not exists crm_wallets (
    id text primary key,
    org text not null references beauty_orgs (id) on delete cascade,
    client text not null,
    kind text not null ${oneOf("kind", walletKinds)},
    title text not null,
    -- whole points, kopecks or visits; always the sum of its moves
    balance integer not null check (balance >= 0),
    expires integer not null,
    status text not null default 'active' check (status in ('active', 'frozen'))
  );
  create index if not exists crm_wallets_org on crm_wallets (org);
  create table if not exists crm_wallet_moves (
    id integer primary key,
    org text not null references beauty_orgs (id) on delete cascade,
    wallet text not null references crm_wallets (id) on delete cascade,
    delta integer not null,
    reason text not null,
    created integer not null
  );
  create index if not exists crm_wallet_moves_org on crm_wallet_moves (org, id);`;

/**
 * The unit of `balance` depends on `kind`, so an amount has to be read and shown with the kind at
 * hand. `expires` is a moment on the same scale as `now()`.
 */
interface Wallet {
  id: string;
  kind: WalletKind;
  title: string;
  balance: number;
  expires: number;
  status: "active" | "frozen";
}

/**
 * The refusals for a bad amount. A certificate is counted in kopecks, so the least amount of 1 is
 * 0,01 ₽.
 */
const units: Record<WalletKind, string> = {
  bonus: "Укажите количество: целое число баллов.",
  certificate: "Укажите сумму: от 0,01 до 1 000 000 000 ₽.",
  package: "Укажите количество: целое число визитов.",
};

/**
 * Zero and negative amounts are refused for all kinds, so the direction of a move comes from the
 * action alone.
 */
const readAmount = (kind: WalletKind, value: unknown): number => wholeOf(value, 1, mostKopecks, units[kind]);

export function routes(app: Hono<Env>, service: Service): void {
  const { one, all, run, now } = service;

  // The wallet must belong to the salon whose role was checked; another salon's wallet counts as
  // not found.
  function findWallet(org: string, id: string): Wallet {
    const wallet = one<Wallet>("select * from crm_wallets where id = ? and org = ?", id, org);
    if (!wallet) throw new Refusal(404, "Счёт клиента не найден. Обновите страницу.");
    return wallet;
  }

  /** What a wallet held at first. */
  const issuedAs = (wallet: string): number =>
    one<{ delta: number }>("select delta from crm_wallet_moves where wallet = ? order by id limit 1", wallet)?.delta ??
    0;

  // Call it together with a write to the balance. The id is left to SQLite, which gives each new
  // move a higher one, and `issuedAs` finds the first move by that order.
  const noteMove = (org: string, wallet: string, delta: number, reason: string) =>
    insertRow(service, "crm_wallet_moves", { org, wallet, delta, reason, created: now() });

  app.get("/api/beauty-crm/loyalty", (context) => {
    const { business: org = "" } = context.req.query();
    requireRole(service, org, context.var.account, office);
    // All wallets are sent, but only the last 100 moves of the whole salon, so the moves shown for
    // a wallet needn't add up to its balance.
    return context.json({
      wallets: all(
        `select id, client, kind, title, balance, expires, status from crm_wallets where org = ? order by rowid desc`,
        org,
      ),
      moves: all(
        `select created, title, kind, delta, reason from crm_wallet_moves moves
         join crm_wallets on crm_wallets.id = wallet where moves.org = ? order by moves.id desc limit 100`,
        org,
      ),
    });
  });

  app.post("/api/beauty-crm/wallet-create", async (context) => {
    const { id: key, ...form } = await readBody(context);
    const { account } = context.var;
    // Read first, because it decides which message a bad amount gets.
    const kind = choiceOf(form.kind, walletKinds);
    // Spread into the new row, so the names must match the columns of `crm_wallets`. The status is
    // left to its default, active.
    const body = {
      org: idOf(form.business),
      client: idOf(form.client),
      kind,
      title: neededText(form.title, 120, "Название"),
      balance: readAmount(kind, form.initial),
      expires: wholeOf(form.expires, 0, lastTime, "Укажите, до какого дня действует счёт."),
    };
    once(service, { account, call: "crm-wallet", key: idOf(key), body }, () => {
      const { org, client, title, balance, expires } = body;
      requireRole(service, org, account, office);
      // it could never be used, and its term can't be changed later
      if (expires < now()) throw new Refusal(422, "Этот день уже прошёл. Укажите другой срок действия.");
      const { name } = findClient(service, org, client);
      const id = randomUUID();
      // The wallet goes in before its move, which refers to it.
      insertRow(service, "crm_wallets", { id, ...body });
      // Must be the first move of the wallet, since `issuedAs` takes it for the amount issued.
      noteMove(org, id, balance, "Выпуск");
      noteChange(service, org, account, `Выпущено: ${walletNames[kind].toLowerCase()} «${title}», ${name}`);
      return { ok: true };
    });
    return context.json({ ok: true });
  });

  app.post("/api/beauty-crm/wallet-move", async (context) => {
    const { id: key, ...form } = await readBody(context);
    const { account } = context.var;
    // The quantity is only converted here, for `once`. Its check needs the kind, which isn't known
    // until the wallet is found.
    const body = {
      org: idOf(form.business),
      wallet: idOf(form.wallet),
      action: choiceOf(form.action, ["debit", "credit"]),
      quantity: Number(form.quantity),
      reason: neededText(form.reason, 500, "Основание"),
    };
    once(service, { account, call: "crm-wallet-move", key: idOf(key), body }, () => {
      const { org, action, reason } = body;
      requireRole(service, org, account, office);
      const { id, kind, title, balance, expires, status } = findWallet(org, body.wallet);
      // Checks the value from the form itself, not the converted one.
      const quantity = readAmount(kind, form.quantity);
      const isDebit = action === "debit";
      if (isDebit && status === "frozen")
        throw new Refusal(422, `«${title}» заморожен. Сначала разморозьте его, потом списывайте.`);
      // Credits skip this check, so an expired wallet can still be topped up but not used. A debit
      // at the very moment of expiry passes.
      if (isDebit && expires < now()) throw new Refusal(422, `Срок «${title}» истёк: списать с него нельзя.`);
      // The whole balance may be spent, down to 0. Going below would break the table's check, with
      // no useful message.
      if (isDebit && balance < quantity)
        throw new Refusal(422, `На счёте «${title}» не хватает: осталось ${walletAmount(kind, balance)}.`);
      // A certificate can't rise above the amount issued. If it was issued for 5000 and holds
      // 2000, then 3000 has been paid with it: a credit of 3000 passes and 3001 is refused.
      // Bonuses and packages have no such limit.
      if (!isDebit && kind === "certificate") {
        const paid = Math.max(0, issuedAs(id) - balance);
        if (quantity > paid)
          throw new Refusal(
            422,
            `Вернуть можно не больше, чем оплачено сертификатом «${title}»: ${walletAmount(kind, paid)}.`,
          );
      }
      // The same signed number goes to the balance and to the move, which keeps the balance equal
      // to the sum of its moves.
      const delta = isDebit ? -quantity : quantity;
      run("update crm_wallets set balance = balance + ? where id = ?", delta, id);
      noteMove(org, id, delta, reason);
      noteChange(
        service,
        org,
        account,
        `${isDebit ? "Погашено" : "Начислено"}: ${walletAmount(kind, quantity)}, «${title}»`,
      );
      return { ok: true };
    });
    return context.json({ ok: true });
  });

  app.post("/api/beauty-crm/wallet-status", async (context) => {
    const form = await readBody(context);
    const org = idOf(form.business);
    requireRole(service, org, context.var.account, office);
    const { id, kind } = findWallet(org, idOf(form.wallet));
    // Stops both freezing and unfreezing of the other kinds, which stay active as issued.
    if (kind !== "package") throw new Refusal(422, "Заморозить можно только абонемент.");
    // Sets the status outright instead of switching it, so sending the same request twice leaves
    // the same result.
    run("update crm_wallets set status = ? where id = ?", choiceOf(form.status, ["active", "frozen"]), id);
    return context.json({ ok: true });
  });
}
