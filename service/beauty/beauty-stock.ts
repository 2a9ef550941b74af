/*
 * Keeps a salon's stock as running balances and as a log of moves, and takes the materials of
 * completed visits out of it. Quantities change through `move`, which books goods out of one store
 * and into another; receipts, write-offs, transfers and visits differ in which side is null. The
 * routes for moves and transfers check the role, read the current balance, refuse or move, and
 * then note the change in the salon's history. Visits arrive through `writeOff`, which follows the
 * norms that the recipe route stores. The balance check and the move belong in one transaction,
 * because `move` itself checks nothing.
 */
import { randomUUID } from "node:crypto";
import type { Hono } from "hono";
import { amount, toThousandths } from "../../src/kit/thousandths";
import { choiceOf, idOf, neededText, readBody, textOf, wholeOf } from "../body";
import { once } from "../once";
import { Refusal } from "../refusal";
import { insertRow, type Service } from "../service";
import type { Env } from "../session";
import { office, requireRole } from "./beauty-business";
import { noteChange } from "./crm-changes";

/**
 * Goods and materials of a salon, in a common store and one store for each branch. Amounts are whole thousandths of
 * the unit.
 */
export const tables = `
  create table if not exists stock_items (
    id text primary key,
    org text not null references beauty_orgs (id) on delete cascade,
    title text not null,
    unit text not null,
    kind text not null check (kind in ('product', 'consumable')),
    allow_negative integer not null
  );
  create index if not exists stock_items_org on stock_items (org);
  create table if not exists stock_balances (
    item text not null references stock_items (id) on delete cascade,
    -- empty for the common store
    branch text not null,
    balance integer not null,
    primary key (item, branch)
  ) without rowid;
  -- the balances are the sums of these moves
  create table if not exists stock_moves (
    id integer primary key,
    org text not null references beauty_orgs (id) on delete cascade,
    item text not null references stock_items (id) on delete cascade,
    -- the stores that it leaves and reaches; null for goods that were bought or used up
    source text,
    target text,
    quantity integer not null,
    reason text not null,
    created integer not null
  );
  -- visits cause most of the moves, and no list shows them
  create index if not exists stock_moves_common on stock_moves (org, id) where source = '' or target = '';
  create index if not exists stock_moves_between on stock_moves (org, id)
    where source is not null and target is not null;
  -- the materials for one service
  create table if not exists stock_recipes (
    org text not null references beauty_orgs (id) on delete cascade,
    -- the id of a service in the CRM's price list, or of one that clients can book
    source text not null check (source in ('crm', 'online')),
    service text not null,
    item text not null references stock_items (id) on delete cascade,
    quantity integer not null,
    -- kopecks for one unit
    unit_cost integer not null,
    primary key (org, source, service, item)
  ) without rowid;
  -- completed visits whose materials have been written off
  create table if not exists stock_visits (
    id integer primary key,
    source text not null,
    visit text not null,
    org text not null references beauty_orgs (id) on delete cascade,
    branch text not null,
    cost integer not null,
    created integer not null,
    unique (source, visit)
  );
  create index if not exists stock_visits_org on stock_visits (org, id);`;

/**
 * A row of stock_items, joined with its balance in one store. A store without a balance row counts
 * as zero, so queries that fill this type use `coalesce`.
 */
interface Item {
  id: string;
  title: string;
  unit: string;
  /**
   * 0 or 1, as stored. `itemsOf` turns it into a boolean for the answer.
   */
  allow_negative: number;
  /** The amount in the requested store. */
  balance: number;
}

/**
 * One booking of goods. The quantity is positive, and the sides give the direction: null is
 * outside the salon's stores, while "" is the common store. Mixing up the two would lose one half
 * of a transfer.
 */
interface Move {
  org: string;
  item: string;
  source: string | null;
  target: string | null;
  quantity: number;
  reason: string;
}

/**
 * Changes the balances and logs the move. It doesn't look at what is left, so a caller that must
 * not go below zero has to check first, in the same transaction.
 */
function move(service: Service, { org, item, source, target, quantity, reason }: Move): void {
  // Moving 1500 from "" to "north" adds -1500 to the common store and 1500 to the branch. A null
  // side is skipped, so a receipt changes just its target. The upsert starts a missing row at the
  // delta itself, which is the same as counting from zero.
  for (const [branch, delta] of [[source, -quantity] as const, [target, quantity] as const])
    if (branch !== null)
      service.run(
        `insert into stock_balances (item, branch, balance) values (?, ?, ?)
         on conflict do update set balance = balance + excluded.balance`,
        item,
        branch,
        delta,
      );
  const created = service.now();
  // The log row has to accompany the balance changes, because the balances are defined as the sums
  // of these moves.
  insertRow(service, "stock_moves", { org, item, source, target, quantity, reason, created });
}

export interface CompletedVisit {
  id: string;
  /** Where the visit was entered: in the salon's journal or by the client. */
  source: "crm" | "online";
  /** Null for a private master, who has no stock. */
  org: string | null;
  /**
   * Null takes the materials from the common store.
   */
  branch: string | null;
  /** The id of the service, from the salon's price list or from those that clients can book. */
  service: string;
}

/**
 * The cost in kopecks, rounded half up. It is calculated in parts, because the largest product has too many digits
 * for a number.
 */
function costOf(norms: readonly { quantity: number; unit_cost: number }[]): number {
  // At the limits that the recipe route accepts, quantity times cost reaches 10^17, beyond the
  // integers that a number holds exactly (about 9 × 10^15). Whole units and remaining thousandths
  // are therefore summed apart.
  let [whole, thousandths] = [0, 0];
  for (const { quantity, unit_cost } of norms) {
    // For 1500 thousandths at 333 kopecks, this adds 1 × 333, and the next line adds 500 × 333 =
    // 166,500.
    whole += Math.floor(quantity / 1000) * unit_cost;
    thousandths += (quantity % 1000) * unit_cost;
  }
  // The remainders of all norms are rounded together, once. The example above gives 333 +
  // round(166.5) = 500. Two norms of 500 thousandths at 1 kopeck cost 1 kopeck in total, where
  // rounding them separately would give 2.
  return whole + Math.round(thousandths / 1000);
}

/**
 * Takes the materials of a visit from the store of its branch. This happens once, however often the visit is
 * completed. Fails when there isn't enough. Call it in the transaction that completes the visit.
 */
export function writeOff(service: Service, { id, source, org, branch, service: procedure }: CompletedVisit): void {
  const store = branch ?? "";
  // The row in stock_visits marks a visit as done, so completing it again changes nothing. The id
  // is looked up together with the source, since the two kinds of visits are told apart by it.
  if (!org || service.one("select 1 from stock_visits where source = ? and visit = ?", source, id)) return;
  // The store is compared in the join condition and not in `where`, so that a material which the
  // store has never held stays in the result with a balance of 0. The primary key of the recipes
  // lets an item occur once for a service, so comparing each row with the balance by itself is
  // enough.
  const norms = service.all<Item & { quantity: number; unit_cost: number }>(
    `select stock_items.*, quantity, unit_cost, coalesce(balance, 0) as balance
     from stock_recipes join stock_items on stock_items.id = stock_recipes.item
     left join stock_balances on stock_balances.item = stock_items.id and branch = @store
     where stock_recipes.org = @org and source = @source and service = @procedure`,
    { org, source, procedure, store },
  );
  // All shortages are collected before anything is written, so that the refusal can name every
  // missing material at once. Having exactly the needed quantity is enough.
  const missing = norms.filter(({ balance, quantity, allow_negative }) => balance < quantity && !allow_negative);
  if (missing.length > 0) {
    const lines = missing.map(
      ({ title, unit, quantity, balance }) =>
        `«${title}» — нужно ${amount(quantity, unit)}, есть ${amount(balance, unit)}`,
    );
    throw new Refusal(422, `На складе объекта не хватает материалов: ${lines.join("; ")}. Визит не завершён.`);
  }
  // `id` is the item's here, as it comes from `stock_items.*`; the visit's own id is used again
  // below. The null target means that the goods are used up.
  for (const { id: item, quantity } of norms)
    move(service, { org, item, source: store, target: null, quantity, reason: "Визит" });
  const { now } = service;
  // A visit without any norms is recorded too, at a cost of 0. A recipe that is added later
  // therefore doesn't affect it when it is completed again. The stored cost also stays as it is
  // when the norms change.
  insertRow(service, "stock_visits", { source, visit: id, org, branch: store, cost: costOf(norms), created: now() });
}

/**
 * Reads an amount in units, such as 1.5, and returns thousandths, 1500. The form for receipts and
 * write-offs sends units, unlike those that use `readQuantity`.
 */
function readUnits(value: unknown): number {
  const quantity = typeof value === "number" ? toThousandths(value) : null;
  if (quantity === null) throw new Refusal(400, "Укажите количество: от 0,001 до 1 000 000, до трёх знаков.");
  return quantity;
}

/**
 * Reads an amount that is already in thousandths, as recipes and transfers send it: 1500 means 1.5
 * units. The limits are the same as in the message, since 1 is 0.001 and 1,000,000,000 is
 * 1,000,000 units.
 */
const readQuantity = (value: unknown) =>
  wholeOf(value, 1, 1_000_000_000, "Укажите количество: от 0,001 до 1 000 000, до трёх знаков.");

export function routes(app: Hono<Env>, service: Service): void {
  const { one, all, run } = service;

  // Finds an item with its balance in one store, by default the common one. The search includes
  // the salon, so an item of another salon is refused like one that doesn't exist.
  function itemOf(org: string, item: string, store = ""): Item {
    const found = one<Item>(
      `select stock_items.*, coalesce(balance, 0) as balance from stock_items
       left join stock_balances on item = id and branch = @store where id = @item and org = @org`,
      { org, item, store },
    );
    if (!found) throw new Refusal(404, "Позиция не найдена. Обновите страницу.");
    return found;
  }

  /** `balance` is an SQL expression. */
  const itemsOf = (org: string, balance: string, more: object = {}) =>
    all<Item & { kind: string }>(
      `select id, title, unit, kind, allow_negative, coalesce(${balance}, 0) as balance
       from stock_items where org = @org order by rowid`,
      { org, ...more },
    ).map((item) => ({ ...item, allow_negative: Boolean(item.allow_negative) }));

  /** "" means the common store. */
  function readStore(org: string, value: unknown): string {
    const branch = textOf(value, 100);
    // The common store has no row among the branches, so an empty value skips the lookup.
    if (branch && !one("select 1 from beauty_branches where id = ? and org = ?", branch, org))
      throw new Refusal(422, "Объект не найден. Обновите страницу.");
    return branch;
  }

  app.get("/api/beauty-business/stock", (context) => {
    const { business: org = "" } = context.req.query();
    // No list of roles is passed here, unlike in the other routes, and the role found goes into
    // the answer.
    const role = requireRole(service, org, context.var.account);
    const { title } = one<{ title: string }>("select title from beauty_orgs where id = ?", org) ?? {};
    // Shows the common store alone. The sign of `delta` is seen from there: a receipt of 500 gives
    // 500, and a transfer of 500 to a branch gives -500. Quantities leave in thousandths.
    return context.json({
      org: { title, role },
      items: itemsOf(org, "(select balance from stock_balances where item = id and branch = '')"),
      moves: all(
        `select created, title, case target when '' then quantity else -quantity end as delta, unit, reason
         from stock_moves join stock_items on stock_items.id = item
         where stock_moves.org = ? and (source = '' or target = '') order by stock_moves.id desc limit 100`,
        org,
      ),
    });
  });

  app.post("/api/beauty-business/stock-item", async (context) => {
    // A request without an id gets a fresh one, so a repeat of it can't be recognized and adds
    // another item.
    const { requestId = randomUUID(), ...form } = await readBody(context);
    const { account } = context.var;
    // The names match the columns of stock_items, because the object is inserted as it is. A new
    // field here needs a column there.
    const body = {
      org: idOf(form.business),
      title: neededText(form.title, 120, "Название"),
      unit: neededText(form.unit, 20, "Единица измерения"),
      kind: choiceOf(form.kind, ["product", "consumable"]),
      allow_negative: Number(form.allow_negative === true),
    };
    once(service, { account, call: "stock-item", key: idOf(requestId), body }, () => {
      requireRole(service, body.org, account, office);
      const id = randomUUID();
      insertRow(service, "stock_items", { id, ...body });
      // Gives the new item a row in the common store at once. The list of locations joins the
      // balances strictly and would otherwise leave the item out until its first move.
      insertRow(service, "stock_balances", { item: id, branch: "", balance: 0 });
      noteChange(service, body.org, account, `Добавлено: складская позиция «${body.title}»`);
      return { ok: true };
    });
    return context.json({ ok: true });
  });

  app.post("/api/beauty-business/stock-settings", async (context) => {
    const { business, item, allow_negative } = await readBody(context);
    const { account } = context.var;
    const org = idOf(business);
    requireRole(service, org, account, ["owner"]);
    // The update below filters by the item's id alone, so this lookup is what ties the item to the
    // salon.
    const { id, title } = itemOf(org, idOf(item));
    const isAllowed = Number(allow_negative === true);
    // Setting the same value again matches no row, and then nothing is added to the history.
    // Balances that are already negative stay so when the permission is withdrawn.
    const isNew = run(
      "update stock_items set allow_negative = ? where id = ? and allow_negative <> ?",
      isAllowed,
      id,
      isAllowed,
    );
    if (isNew)
      noteChange(service, org, account, `Списание в минус ${isAllowed ? "разрешено" : "запрещено"}: «${title}»`);
    return context.json({ ok: true });
  });

  app.post("/api/beauty-business/stock-move", async (context) => {
    const { id, ...form } = await readBody(context);
    const { account } = context.var;
    const body = {
      org: idOf(form.business),
      item: idOf(form.item),
      action: choiceOf(form.action, ["receipt", "writeoff"]),
      quantity: readUnits(form.quantity),
      reason: neededText(form.reason, 500, "Причина / документ"),
    };
    // The callback returns a refusal as an ordinary result instead of throwing it, and the caller
    // tells the two shapes apart afterwards.
    const done = once<{ refusal: string } | { negative: boolean; balance: number }>(
      service,
      { account, call: "stock-move", key: idOf(id), body },
      () => {
        const { org, item, action, quantity, reason } = body;
        requireRole(service, org, account, office);
        const { title, unit, balance, allow_negative } = itemOf(org, item);
        const isReceipt = action === "receipt";
        // a device forgets a refused movement, so a late copy of the request must not be applied either
        if (!isReceipt && balance < quantity && !allow_negative)
          return {
            refusal: `На общем складе не хватает: «${title}» — ${amount(balance, unit)}. Списание отклонено.`,
          };
        // Both actions concern the common store: a receipt comes from outside into "", and a
        // write-off leaves "" for outside.
        move(service, { org, item, source: isReceipt ? null : "", target: isReceipt ? "" : null, quantity, reason });
        noteChange(
          service,
          org,
          account,
          `${isReceipt ? "Приход" : "Списание"}: «${title}», ${amount(quantity, unit)}`,
        );
        // `balance` was read before the move, so the change is applied once more here. With 500 in
        // stock and a permitted write-off of 700, the answer is negative, with a balance of -0.2
        // units.
        const after = isReceipt ? balance + quantity : balance - quantity;
        return { negative: after < 0, balance: after / 1000 };
      },
    );
    // Thrown after `once` has finished, so that the refusal is the result it received.
    if ("refusal" in done) throw new Refusal(422, done.refusal, { code: "stock_insufficient" });
    return context.json(done);
  });

  app.get("/api/beauty-crm/materials", (context) => {
    const { business: org = "", branch = "" } = context.req.query();
    requireRole(service, org, context.var.account, office);
    // Refuses a branch that doesn't belong to the salon before any list is read.
    const place = { org, branch: readStore(org, branch) };
    // Without a branch, the items show the total of all stores, not the common store: 2000 there
    // and 500 in a branch give 2500. History and transfers are then unfiltered as well. Recipes
    // and locations cover the whole salon in either case.
    return context.json({
      items: branch
        ? itemsOf(org, "(select balance from stock_balances where item = id and branch = @branch)", { branch })
        : itemsOf(org, "(select sum(balance) from stock_balances where item = id)"),
      recipes: all(
        `select source, service, item, title as item_title, quantity, unit, unit_cost
         from stock_recipes join stock_items on id = item where stock_recipes.org = ? order by source, service, title`,
        org,
      ),
      history: all(
        `select created, source, visit, cost from stock_visits
         where org = @org and (@branch = '' or branch = @branch) order by id desc limit 100`,
        place,
      ),
      locations: all(
        `select item, branch, balance from stock_items join stock_balances on item = id
         where org = ? order by stock_items.rowid, branch`,
        org,
      ),
      transfers: all(
        `select created, title, source, target, quantity, unit, reason
         from stock_moves join stock_items on stock_items.id = item
         where stock_moves.org = @org and source is not null and target is not null
           and (@branch = '' or @branch in (source, target)) order by stock_moves.id desc limit 100`,
        place,
      ),
    });
  });

  // Queries that tell whether a service can have a recipe, by the source that the form names. Both
  // take the service's id first and the salon's second.
  const services = {
    crm: `select 1 from crm_records where id = ? and org = ? and kind = 'catalog' and payload ->> 'type' = 'service'
      and not archived`,
    online: "select 1 from beauty_services where id = ? and org = ?",
  };

  app.post("/api/beauty-crm/recipe", async (context) => {
    const form = await readBody(context);
    const [org, procedure, item] = [idOf(form.business), idOf(form.service), idOf(form.item)];
    const source = choiceOf(form.source, ["crm", "online"]);
    const { account } = context.var;
    requireRole(service, org, account, office);
    const { title, unit } = itemOf(org, item);
    // Removal comes before the other checks, so it needs no quantity or cost and still works for a
    // service that is no longer available. Any value but `false` stores the norm.
    if (form.active === false) {
      const isNew = run(
        "delete from stock_recipes where org = ? and source = ? and service = ? and item = ?",
        org,
        source,
        procedure,
        item,
      );
      if (isNew) noteChange(service, org, account, `Убрано из техкарты: «${title}»`);
      return context.json({ ok: true });
    }
    const quantity = readQuantity(form.quantity);
    const unitCost = wholeOf(form.unitCost, 0, 100_000_000, "Укажите себестоимость: от 0 до 1 000 000 ₽.");
    if (!one(services[source], procedure, org)) throw new Refusal(422, "Услуга недоступна. Выберите другую.");
    // Saving the same norm again changes no row because of the `where`, and so leaves no entry in
    // the history.
    const isNew = run(
      `insert into stock_recipes (org, source, service, item, quantity, unit_cost) values (?, ?, ?, ?, ?, ?)
       on conflict do update set quantity = excluded.quantity, unit_cost = excluded.unit_cost
         where quantity <> excluded.quantity or unit_cost <> excluded.unit_cost`,
      org,
      source,
      procedure,
      item,
      quantity,
      unitCost,
    );
    if (isNew) noteChange(service, org, account, `Норма техкарты: «${title}», ${amount(quantity, unit)}`);
    return context.json({ ok: true });
  });

  app.post("/api/beauty-crm/stock-transfer", async (context) => {
    const { id, ...form } = await readBody(context);
    const { account } = context.var;
    const body = {
      org: idOf(form.business),
      item: idOf(form.item),
      source: textOf(form.source, 100),
      target: textOf(form.target, 100),
      quantity: readQuantity(form.quantity),
      reason: neededText(form.reason, 500, "Основание"),
    };
    once(service, { account, call: "stock-transfer", key: idOf(id), body }, () => {
      const { org, item, source, target, quantity } = body;
      requireRole(service, org, account, office);
      // Checks both stores and compares them in one step. Two empty values are refused too, as
      // both mean the common store.
      if (readStore(org, source) === readStore(org, target)) throw new Refusal(422, "Выберите два разных склада.");
      const { title, unit, balance } = itemOf(org, item, source);
      // `allow_negative` doesn't count here: it permits write-offs below zero, while a transfer
      // needs the goods to be there.
      if (balance < quantity)
        throw new Refusal(422, `На складе отправителя не хватает: «${title}» — ${amount(balance, unit)}.`);
      // Neither side is null, since an empty string stands for the common store, so both balances
      // change and their sum stays the same.
      move(service, body);
      noteChange(service, org, account, `Перемещение: «${title}», ${amount(quantity, unit)}`);
      return { ok: true };
    });
    return context.json({ ok: true });
  });
}
