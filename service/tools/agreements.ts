/*
 * Stores cards with their members, messages and tasks in SQLite, and serves them through one route
 * that reads and one that writes. A write names an action, and an existing card is fetched through
 * readCard or the stricter readInside and readOwn before anything in it changes. Creating a card,
 * message or task goes through once, so that a repeated request adds no second row. The other
 * actions run in atomic and treat a state that is already reached as success.
 */
import { randomUUID } from "node:crypto";
import type { Hono } from "hono";
import { agreementScenarios, taskSteps as steps, type TaskStatus, taskStatuses } from "../../src/model/agreement-steps";
import { choiceOf, idOf, lastTime, neededText, readBody, wholeOf } from "../body";
import { oneOf } from "../database";
import { once } from "../once";
import { isApart, isBlocked } from "../privacy";
import { Refusal } from "../refusal";
import { insertRow, type Service } from "../service";
import type { Env } from "../session";

/**
 * Agreements: a card with its members, messages and tasks. The owner invites the members, and only they can see it.
 * While the owner and a member block each other, the member can't open the card.
 */
export const tables = `
  create table if not exists agreements (
    id text primary key,
    owner text not null references accounts (id) on delete cascade,
    title text not null,
    scenario text not null,
    due integer,
    archived integer not null default 0
  );
  -- the members, including the owner
  create table if not exists agreement_members (
    agreement text not null references agreements (id) on delete cascade,
    account text not null references accounts (id) on delete cascade,
    status text not null check (status in ('invited', 'accepted', 'declined', 'left')),
    primary key (agreement, account)
  ) without rowid;
  create index if not exists agreement_members_account on agreement_members (account);
  create table if not exists agreement_messages (
    id integer primary key,
    agreement text not null references agreements (id) on delete cascade,
    author text not null references accounts (id) on delete cascade,
    body text not null,
    created integer not null
  );
  create index if not exists agreement_messages_agreement on agreement_messages (agreement);
  create table if not exists agreement_tasks (
    id text primary key,
    agreement text not null references agreements (id) on delete cascade,
    title text not null,
    assignee text not null references accounts (id) on delete cascade,
    status text not null default 'proposed' ${oneOf("status", taskStatuses)}
  );
  create index if not exists agreement_tasks_agreement on agreement_tasks (agreement);`;

const actions = ["create", "accept", "decline", "archive", "leave", "message", "invite", "task", ...Object.keys(steps)];

/**
 * An invitation leads to accepted or declined, and accepted to left; a new invitation brings
 * declined and left back to invited. The table's check lists the same four words, so both must
 * change together.
 */
type Membership = "invited" | "accepted" | "declined" | "left";

/**
 * A card as one account sees it: membership is that account's own status, so a card read for one
 * person can't be used to judge another.
 */
interface Card {
  id: string;
  owner: string;
  archived: number;
  membership: Membership;
}

/**
 * The same answer covers an unknown card and one without access, so a caller can't learn which ids
 * exist.
 */
const missing = () => new Refusal(404, "Карточка не найдена или недоступна.");

export function routes(app: Hono<Env>, service: Service): void {
  const { one, all, run, now, atomic } = service;

  /** The cards of an account in the order: invitations, open ones, finished ones. */
  const readCards = (account: string) =>
    all<Card & { title: string; scenario: string; due: number | null }>(
      `select id, title, scenario, due, archived, status as membership, owner
       from agreement_members join agreements on id = agreement
       where account = @account and status <> 'left' and not ${isApart("owner", "@account")}
       order by status = 'declined', archived, status <> 'invited', agreements.rowid desc`,
      { account },
    );

  app.get("/api/agreements", (context) => {
    const { account } = context.var;
    const cards = readCards(account);
    // Only cards with accepted membership show their contents. Their ids travel as one JSON
    // parameter that json_each unfolds; with none it is [] and the queries below find no rows.
    const inside = JSON.stringify(cards.flatMap(({ id, membership }) => (membership === "accepted" ? [id] : [])));
    // Runs a query once and groups its rows by card, in the order of the query. Every card starts
    // with an empty list: with A accepted and B only invited, the rows all belong to A, and B
    // still gets [].
    const readOf = (sql: string) => {
      const found = new Map(cards.map(({ id }) => [id, [] as object[]]));
      for (const { agreement, ...row } of all<{ agreement: string }>(sql, { account, inside }))
        found.get(agreement)?.push(row);
      return (card: string) => found.get(card);
    };
    // Blocks count between member and owner here, not between member and reader. The comparison
    // account <> owner is 0 for the owner, which sorts that row first; accepted then comes before
    // invited by the alphabet.
    const membersOf = readOf(
      `select agreement, account as user, name, status from agreement_members
         join accounts on accounts.id = account join agreements on agreements.id = agreement
       where agreement in (select value from json_each(@inside)) and status in ('invited', 'accepted')
         and not ${isApart("agreement_members.account", "owner")}
       order by account <> owner, status, name, account`,
    );
    // Here the block counts between author and reader, so two members can see different messages
    // on the same card.
    const messagesOf = readOf(
      `select agreement, name, agreement_messages.created, body from agreement_messages join accounts on accounts.id = author
       where agreement in (select value from json_each(@inside)) and not ${isApart("author", "@account")}
       order by agreement_messages.id`,
    );
    const tasksOf = readOf(
      `select agreement, agreement_tasks.id, title, name, assignee, status from agreement_tasks
         join accounts on accounts.id = assignee
       where agreement in (select value from json_each(@inside)) order by agreement_tasks.rowid`,
    );
    return context.json(
      cards.map(({ archived, ...card }) => ({
        ...card,
        archived: archived === 1,
        members: membersOf(card.id),
        ...(card.membership === "accepted" && { messages: messagesOf(card.id) }),
        tasks: tasksOf(card.id),
      })),
    );
  });

  // Undefined stands for somebody who has no membership row. Blocks aren't considered, so invite
  // and the task action check them separately.
  const membershipOf = (agreement: string, account: string) =>
    one<{ status: Membership }>(
      "select status from agreement_members where agreement = ? and account = ?",
      agreement,
      account,
    )?.status;

  const setMembership = (agreement: string, account: string, status: Membership) =>
    run(
      `insert into agreement_members (agreement, account, status) values (?, ?, ?)
       on conflict do update set status = excluded.status`,
      agreement,
      account,
      status,
    );

  /** Finds a card that the account has or had access to. For others it doesn't exist. */
  function readCard(id: unknown, account: string): Card {
    // The join needs a membership row but accepts every status, even declined and left, so that
    // answer and leave can recognise a repeated press.
    const card = one<Card>(
      `select id, owner, archived, status as membership from agreements join agreement_members on agreement = id
       where id = @id and account = @account and not ${isApart("owner", "@account")}`,
      { id: idOf(id, missing), account },
    );
    if (!card) throw missing();
    return card;
  }

  function readInside(id: unknown, account: string): Card {
    const card = readCard(id, account);
    if (card.membership !== "accepted") throw missing();
    return card;
  }

  // A member who can open the card gets 403 instead of 404, as they already know that it exists.
  // The owner passes readInside because creation sets them as accepted and leave refuses them.
  function readOwn(id: unknown, account: string): Card {
    const card = readInside(id, account);
    if (card.owner !== account) throw new Refusal(403, "Это может сделать только создатель карточки.");
    return card;
  }

  function answer(card: Card, account: string, wanted: "accepted" | "declined"): void {
    if (card.membership === wanted) return;
    if (card.membership !== "invited")
      throw new Refusal(
        422,
        card.membership === "accepted" ? "Приглашение уже принято." : "Приглашение больше не действует.",
      );
    setMembership(card.id, account, wanted);
  }

  function leave(card: Card, account: string): void {
    if (card.membership === "left") return;
    if (card.membership !== "accepted") throw missing();
    if (card.owner === account) throw new Refusal(422, "Создатель не может выйти из своей карточки.");
    // Open tasks are refused before the member goes, because move requires accepted membership and
    // lets nobody but the assignee act. Finished tasks keep their status.
    run(
      `update agreement_tasks set status = 'refused'
       where agreement = ? and assignee = ? and status in ('proposed', 'accepted')`,
      card.id,
      account,
    );
    setMembership(card.id, account, "left");
  }

  function invite({ id }: Card, account: string, peer: unknown): void {
    const person = idOf(peer, () => new Refusal(422, "Выберите, кого пригласить."));
    const isFound = one("select 1 from accounts where id = ? and profile is not null", person);
    if (!isFound || isBlocked(service, account, person)) throw new Refusal(404, "Пользователь не найден.");
    const status = membershipOf(id, person);
    // An accepted member stays accepted; a repeated invitation would otherwise close the card to
    // them until they answer.
    if (status !== "accepted" && status !== "invited") setMembership(id, person, "invited");
  }

  function move({ id }: Card, account: string, task: unknown, { from, to }: (typeof steps)[keyof typeof steps]): void {
    // Asking for the card as well ties the task to the card whose access was checked; the id alone
    // would also find a task of another card.
    const found = one<{ assignee: string; status: TaskStatus }>(
      "select assignee, status from agreement_tasks where id = ? and agreement = ?",
      idOf(task),
      id,
    );
    if (!found) throw new Refusal(404, "Задача не найдена.");
    if (found.assignee !== account) throw new Refusal(403, "Эта задача предложена другому участнику.");
    // Must come before the check of from: a second done finds the task done, which isn't the
    // status that this step starts from.
    if (found.status === to) return;
    if (found.status !== from) throw new Refusal(422, "Состояние задачи уже изменилось.");
    run("update agreement_tasks set status = ? where id = ?", to, idOf(task));
  }

  app.post("/api/agreements", async (context) => {
    const { requestId = randomUUID(), ...form } = await readBody(context);
    const { account } = context.var;
    const action = choiceOf(form.action, actions);

    /** Applies a write only once, also when a button is pressed again after a lost answer. */
    const applyOnce = (body: Record<string, unknown>, apply: () => unknown) =>
      once(service, { account, call: `agreement-${action}`, key: idOf(requestId), body }, () => {
        apply();
        return { ok: true };
      });

    if (action === "create") {
      const due = form.due ?? null;
      // Serves both as the content passed to once and as columns for insertRow, so its keys must
      // be column names.
      const body = {
        title: neededText(form.title, 120, "Название"),
        scenario: choiceOf(form.scenario, agreementScenarios),
        due: due === null ? null : wholeOf(due, 0, lastTime, "Проверьте срок."),
      };
      applyOnce(body, () => {
        const id = randomUUID();
        insertRow(service, "agreements", { id, owner: account, ...body });
        // Reading starts from the member rows, so without this one the creator couldn't find the
        // new card. It refers to the card and has to follow it.
        setMembership(id, account, "accepted");
      });
    } else if (action === "message") {
      const body = neededText(form.body, 2000, "Сообщение");
      // Access and archive are checked inside the callback, so a repeat of a message that was
      // stored still succeeds after the card was archived.
      applyOnce({ agreement: form.agreement, body }, () => {
        const { id: agreement, archived } = readInside(form.agreement, account);
        if (archived) throw new Refusal(422, "Карточка в архиве: новых сообщений в ней нет.");
        insertRow(service, "agreement_messages", { agreement, author: account, body, created: now() });
      });
    } else if (action === "task") {
      const title = neededText(form.title, 120, "Задача");
      applyOnce({ agreement: form.agreement, title, assignee: form.assignee }, () => {
        const { id: agreement } = readOwn(form.agreement, account);
        const assignee = idOf(form.assignee, () => new Refusal(422, "Выберите, кому предложить задачу."));
        if (membershipOf(agreement, assignee) !== "accepted" || isBlocked(service, account, assignee))
          throw new Refusal(422, "Задачу можно предложить только участнику карточки.");
        insertRow(service, "agreement_tasks", { id: randomUUID(), agreement, title, assignee });
      });
    } else
      atomic(() => {
        // accept, decline and leave start from readCard, since invited people and those who have
        // left must reach them; readInside would answer 404.
        if (action === "accept" || action === "decline")
          answer(readCard(form.agreement, account), account, action === "accept" ? "accepted" : "declined");
        else if (action === "leave") leave(readCard(form.agreement, account), account);
        else if (action === "archive")
          run("update agreements set archived = 1 where id = ?", readOwn(form.agreement, account).id);
        else if (action === "invite") invite(readOwn(form.agreement, account), account, form.peer);
        else move(readInside(form.agreement, account), account, form.task, steps[action as keyof typeof steps]);
      });
    return context.json({ ok: true });
  });
}
