/*
 * Keeps salons, their branches, staff and assigned services in SQL tables, and serves the routes
 * that change them. The status of a `beauty_members` row is the state that everything turns on: an
 * invitation opens it, the invited person accepts or declines, the owner can revoke it, and only
 * 'accepted' gives a role. The owner has no such row; his role comes from `beauty_orgs.owner`.
 * Handlers read the form, check the role and then write. The catalogue shares `serviceFields`,
 * `addService` and the SQL condition of `isPublicService`, so a change to one of these reaches
 * private masters too.
 */
import { randomUUID } from "node:crypto";
import type { Hono } from "hono";
import { needName } from "../account/profile";
import { choiceOf, idOf, neededText, readBody, textOf, wholeOf } from "../body";
import { once } from "../once";
import { isApart } from "../privacy";
import { Refusal } from "../refusal";
import { insertRow, type Service } from "../service";
import type { Env } from "../session";

/** Beauty salons: their branches, their staff with roles, and the services that they assign to masters. */
export const tables = `
  create table if not exists beauty_orgs (
    id text primary key,
    title text not null,
    owner text not null references accounts (id) on delete cascade,
    created integer not null
  );
  create index if not exists beauty_orgs_owner on beauty_orgs (owner);
  create table if not exists beauty_branches (
    id text primary key,
    org text not null references beauty_orgs (id) on delete cascade,
    title text not null,
    address text not null
  );
  create index if not exists beauty_branches_org on beauty_branches (org);
  -- the staff without the owner
  create table if not exists beauty_members (
    org text not null references beauty_orgs (id) on delete cascade,
    account text not null references accounts (id) on delete cascade,
    role text not null check (role in ('manager', 'master')),
    -- people who have left count as having declined
    status text not null check (status in ('invited', 'accepted', 'declined', 'revoked')),
    primary key (org, account)
  ) without rowid;
  create index if not exists beauty_members_account on beauty_members (account);
  create table if not exists beauty_services (
    id text primary key,
    -- the master
    owner text not null references accounts (id) on delete cascade,
    -- both are null for the service of a private master
    org text references beauty_orgs (id) on delete cascade,
    branch text references beauty_branches (id) on delete cascade,
    -- the room for new visits; null when none is needed
    room text,
    room_version integer not null default 0,
    title text not null,
    -- minutes
    duration integer not null,
    -- whole rubles
    price integer not null,
    created integer not null
  );
  create index if not exists beauty_services_owner on beauty_services (owner);
  create index if not exists beauty_services_org on beauty_services (org);
  -- the rooms in the journal's resources; those without a branch exist in every branch
  create view if not exists beauty_rooms as
    select id, org, coalesce(branch, '') as branch, payload ->> 'title' as title from crm_records
    where kind = 'resource' and payload ->> 'type' = 'room' and not archived;`;

/**
 * "owner" is derived from `beauty_orgs.owner`, while the other two are the values that the check
 * on `beauty_members.role` allows. A new role needs both this type and that check.
 */
export type Role = "owner" | "manager" | "master";
/** The roles that run the salon from day to day. */
export const office: readonly Role[] = ["owner", "manager"];

/** The account's current role in the salon. An open invitation gives no role yet. */
export function roleIn({ one }: Service, org: string, account: string): Role | null {
  // The first select finds the owner and the second an accepted member. The invite route refuses
  // to invite the owner, and the primary key allows one row per person and salon, so the two
  // halves don't compete.
  const found = one<{ role: Role }>(
    `select 'owner' as role from beauty_orgs where id = @org and owner = @account
     union all select role from beauty_members where org = @org and account = @account and status = 'accepted'`,
    { org, account },
  );
  return found?.role ?? null;
}

/** Fails unless the account has one of these roles in the salon. */
export function requireRole(
  service: Service,
  org: unknown,
  account: string,
  roles: readonly Role[] = ["owner", "manager", "master"],
): Role {
  // `org` can come straight from a request. A value that isn't a string gets the same 403 as a
  // salon that doesn't exist or has no place for this account, so the answer doesn't tell these
  // cases apart.
  const role = typeof org === "string" ? roleIn(service, org, account) : null;
  if (!role) throw new Refusal(403, "У вас нет доступа к этой организации.");
  // The text is chosen by the length of the list. With `office` only a master can fail here, so
  // the first text fits; with ["owner"] the second does. Another list of two roles would need a
  // text of its own.
  if (!roles.includes(role))
    throw new Refusal(403, roles.length > 1 ? "Мастеру это недоступно." : "Это может только владелец организации.");
  // The role is returned so that a caller can shape its answer by it, as the details route does
  // for masters.
  return role;
}

/** SQL: whether the account works in the salon, also as its owner. */
export const worksIn = (org: string, account: string) =>
  `(exists (select 1 from beauty_orgs where id = ${org} and owner = ${account})
    or exists (select 1 from beauty_members where org = ${org} and account = ${account} and status = 'accepted'))`;

/**
 * SQL: whether clients can find the service. Private masters offer it themselves; in a salon, the master must have
 * accepted the work.
 */
export const isPublicService = (service: string) =>
  `(${service}.org is null or ${worksIn(`${service}.org`, `${service}.owner`)})`;

/** The rooms of the branch, and those that exist in every branch. */
export const roomsIn = ({ all }: Service, org: string, branch: string) =>
  all<{ id: string; title: string }>(
    "select id, title from beauty_rooms where org = ? and branch in ('', ?) order by title, id",
    org,
    branch,
  );

/** The room chosen in a form; null for none. */
export function readRoom(service: Service, org: string, branch: string, value: unknown): string | null {
  const room = textOf(value, 100);
  // An empty choice is stored as null, which the `room` column uses for a service that needs no
  // room.
  if (!room) return null;
  // The list is read anew because the room may have been archived since the form was opened. The
  // `beauty_rooms` view leaves archived rooms out, and `roomsIn` leaves out those of other
  // branches.
  if (roomsIn(service, org, branch).every(({ id }) => id !== room))
    throw new Refusal(422, "Этого кабинета в филиале больше нет. Выберите другой.");
  return room;
}

/** The fields that every service has, whoever offers it. */
export const serviceFields = (form: Record<string, unknown>) => ({
  title: neededText(form.title, 120, "Название услуги"),
  duration: wholeOf(form.duration, 5, 480, "Укажите длительность: от 5 до 480 минут."),
  price: wholeOf(form.price, 0, 10_000_000, "Укажите цену в целых рублях: от 0 до 10 000 000 ₽."),
});

/** Adds a service with the id that the form has made. */
export function addService(service: Service, row: { id: string; owner: string } & Record<string, unknown>): void {
  // The id is the primary key of the table, so a taken one is answered with 409 and a code instead
  // of failing in the insert. It counts as taken whoever owns the existing service.
  if (service.one("select 1 from beauty_services where id = ?", row.id))
    throw new Refusal(409, "Такая услуга уже есть. Отправьте форму ещё раз.", { code: "request-taken" });
  // `created` comes after the spread, so a value in `row` can't replace the server's time.
  insertRow(service, "beauty_services", { ...row, created: service.now() });
}

/**
 * Turns the stored status into the name that the details answer uses: 'invited' becomes 'pending',
 * 'accepted' becomes 'active', and 'declined' and 'revoked' stay as they are. It names the column
 * without a table, so the query around it may have only one `status` in reach.
 */
const statusNames = `case status when 'invited' then 'pending' when 'accepted' then 'active' else status end`;

/**
 * Registers the routes. Once a POST handler has awaited the body, it runs to its answer without
 * another await, so no other request in this process comes between its role check and its write.
 * Keep it so when adding a step.
 */
export function routes(app: Hono<Env>, service: Service): void {
  const { one, all, run, now, atomic } = service;

  // Lists the salons that the account owns or has accepted work in; open invitations have a route
  // of their own. `union all` matches columns by position, so both selects must give all the
  // columns of `beauty_orgs` first and the role last.
  app.get("/api/beauty-business/list", (context) =>
    context.json(
      all(
        `select id, title, role from (
           select *, 'owner' as role from beauty_orgs where owner = @account
           union all select beauty_orgs.*, role from beauty_members join beauty_orgs on beauty_orgs.id = org
             where account = @account and status = 'accepted')
         order by created, id`,
        { account: context.var.account },
      ),
    ),
  );

  // An invitation is left out while the salon's owner and the account are kept apart, but its row
  // stays as it is. It shows up again once that condition no longer holds.
  app.get("/api/beauty-business/invitations", (context) =>
    context.json(
      all(
        `select id, title, role from beauty_members join beauty_orgs on beauty_orgs.id = org
         where account = @account and status = 'invited' and not ${isApart("owner", "@account")} order by title, id`,
        { account: context.var.account },
      ),
    ),
  );

  app.get("/api/beauty-business/details", (context) => {
    const { business: org = "" } = context.req.query();
    // This must come first: the queries below filter by salon only and don't look at who is
    // asking.
    const role = requireRole(service, org, context.var.account);
    const { title, owner } = one<{ title: string; owner: string }>("select * from beauty_orgs where id = ?", org) ?? {};
    // masters see where they work, but not their colleagues
    const forOffice = <Row extends object>(sql: string) =>
      role === "master" ? [] : all<Row>(sql, { org, now: now() });
    // Current staff come first, because `status not in (...)` is 0 for them and 1 for those who
    // have left. `visits` holds the start times that haven't ended yet; SQLite gives the JSON
    // array as text, so it is parsed here. A service counts as active unless its master has
    // declined or been revoked. One whose master is still only invited is therefore active here,
    // although `isPublicService` hides it from clients.
    return context.json({
      org: { title, role, owner },
      branches: all("select id, title, address from beauty_branches where org = ? order by rowid", org),
      members: forOffice<{ visits: string }>(
        `select account as peer, name, coalesce(nickname, '') as nickname, role, ${statusNames} as status,
           (select json_group_array(start order by start) from beauty_times
            where beauty_times.org = @org and master = account and "end" > @now) as visits
         from beauty_members join accounts on accounts.id = account where org = @org
         order by status not in ('invited', 'accepted'), name, account`,
      ).map((row) => ({ ...row, visits: JSON.parse(row.visits) })),
      services: forOffice<{ active: number }>(
        `select beauty_services.id, title, name as master_name, price, duration,
           not exists (select 1 from beauty_members where org = beauty_services.org and account = owner
             and status in ('declined', 'revoked')) as active
         from beauty_services join accounts on accounts.id = owner where org = @org order by beauty_services.rowid`,
      ).map((row) => ({ ...row, active: Boolean(row.active) })),
    });
  });

  app.post("/api/beauty-business/create", async (context) => {
    // A form without a `requestId` gets a new key each time, so sending it twice makes two salons.
    const { requestId = randomUUID(), ...form } = await readBody(context);
    const { account } = context.var;
    const title = neededText(form.title, 120, "Название");
    const made = once(service, { account, call: "beauty-org", key: idOf(requestId), body: { title } }, () => {
      const org = { id: randomUUID(), title, owner: account, created: now() };
      insertRow(service, "beauty_orgs", org);
      return { id: org.id };
    });
    return context.json(made);
  });

  app.post("/api/beauty-business/branch", async (context) => {
    const { requestId = randomUUID(), ...form } = await readBody(context);
    const { account } = context.var;
    const org = idOf(form.business);
    const fields = { title: neededText(form.title, 120, "Название"), address: neededText(form.address, 500, "Адрес") };
    // This object is both the body given to `once` and the row to insert, so its keys must be
    // columns of `beauty_branches`.
    const body = { org, ...fields };
    const made = once(service, { account, call: "beauty-branch", key: idOf(requestId), body }, () => {
      requireRole(service, org, account, ["owner"]);
      insertRow(service, "beauty_branches", { id: randomUUID(), ...body });
      return { ok: true };
    });
    return context.json(made);
  });

  /** Finds a person by a typed nickname. People who have blocked each other don't find each other. */
  function findPerson(account: string, value: unknown): string {
    const nickname = textOf(value, 100).trim().replace(/^@/, "").toLowerCase();
    const person = one<{ id: string }>(
      `select id from accounts where nickname = @nickname and not ${isApart("id", "@account")}`,
      { nickname, account },
    );
    // An unknown nickname and a person kept apart get the same answer, so it doesn't reveal a
    // block.
    if (!person) throw new Refusal(404, "Пользователь с таким ником не найден.");
    return person.id;
  }

  // Gives the row in whatever status, also after a refusal or dismissal, unlike `roleIn`. It finds
  // nothing for somebody who has never been invited, and nothing for the owner.
  const memberOf = (org: string, account: string) =>
    one<{ role: Role; status: string }>(
      "select role, status from beauty_members where org = ? and account = ?",
      org,
      account,
    );

  // Invites somebody for the first time or again: the conflict on (org, account) replaces the role
  // and reopens a declined or revoked row. Callers must leave out accepted members, since their
  // status would go back to 'invited' and they would lose their role until they accept again.
  const invite = (org: string, account: string, role: Role) =>
    run(
      `insert into beauty_members (org, account, role, status) values (?, ?, ?, 'invited')
       on conflict do update set role = excluded.role, status = 'invited'`,
      org,
      account,
      role,
    );

  app.post("/api/beauty-business/invite", async (context) => {
    const form = await readBody(context);
    const { account } = context.var;
    const org = idOf(form.business);
    const role = choiceOf(form.role, ["master", "manager"]);
    atomic(() => {
      // The role is checked before the nickname is looked up, so only the owner gets as far as
      // searching for people here.
      requireRole(service, org, account, ["owner"]);
      const person = findPerson(account, form.nickname);
      if (person === account) throw new Refusal(422, "Вы владелец этой организации: приглашение не нужно.");
      const member = memberOf(org, person);
      // An open invitation is simply written again, so inviting a future master as a manager
      // changes the offered role. For somebody who already works here, the same role changes
      // nothing and still succeeds, and another role is refused.
      if (member?.status !== "accepted") invite(org, person, role);
      else if (member.role !== role)
        throw new Refusal(422, "Сотрудник уже работает в организации. Чтобы сменить роль, сначала отзовите доступ.");
    });
    return context.json({ ok: true });
  });

  // Accepts, declines or leaves: only `accept: true` accepts, and anything else from an accepted
  // member ends his work here.
  app.post("/api/beauty-business/respond", async (context) => {
    const { business, accept } = await readBody(context);
    const { account } = context.var;
    const org = idOf(business);
    atomic(() => {
      const status = memberOf(org, account)?.status;
      if (!status) throw new Refusal(404, "Приглашение не найдено.");
      // 'accepted' counts as open so that accepting twice succeeds and a member can leave. After
      // 'declined' or 'revoked', accepting is refused, while declining again changes nothing and
      // succeeds.
      const isOpen = status === "invited" || status === "accepted";
      if (accept === true && !isOpen) throw new Refusal(422, "Приглашение больше не действует.");
      // This stands before the update because accepting makes the master's services in this salon
      // public, and the catalogue shows clients only masters with a name.
      if (accept === true) needName(service, account);
      if (isOpen)
        run(
          "update beauty_members set status = ? where org = ? and account = ?",
          accept === true ? "accepted" : "declined",
          org,
          account,
        );
    });
    return context.json({ ok: true });
  });

  app.post("/api/beauty-business/revoke", async (context) => {
    const { business, peer } = await readBody(context);
    const org = idOf(business);
    requireRole(service, org, context.var.account, ["owner"]);
    // The row is kept with a new status, so the details can still show the person and mark his
    // services as inactive. Somebody who has declined stays 'declined', and an unknown person
    // changes nothing; both get the usual answer.
    run(
      `update beauty_members set status = 'revoked' where org = ? and account = ? and status in ('invited', 'accepted')`,
      org,
      idOf(peer),
    );
    return context.json({ ok: true });
  });

  app.post("/api/beauty-business/service", async (context) => {
    const { id, ...form } = await readBody(context);
    const { account } = context.var;
    // The service's own id is also the key for `once`, so this form needs no separate `requestId`.
    const key = idOf(id);
    once(service, { account, call: "beauty-service", key, body: form }, () => {
      const org = idOf(form.business);
      requireRole(service, org, account, ["owner"]);
      const branch = textOf(form.branch, 100);
      // The branch is looked up together with the salon; by its id alone, an owner could attach a
      // service to a branch of somebody else's salon.
      if (!one("select 1 from beauty_branches where id = ? and org = ?", branch, org))
        throw new Refusal(422, "Филиал не найден. Откройте организацию заново.");
      const owner = findPerson(account, form.nickname);
      // The owner can give the service to himself. He gets no invitation then, so the name that a
      // master must have when accepting is asked for here.
      if (owner === account) needName(service, account);
      // the service is offered once the master has accepted the work
      const status = memberOf(org, owner)?.status;
      // New and former staff are invited as masters. Whoever is invited or working keeps his role,
      // so a manager can have services and remain a manager.
      if (owner !== account && status !== "invited" && status !== "accepted") invite(org, owner, "master");
      const room = readRoom(service, org, branch, form.room);
      addService(service, { id: key, owner, org, branch, room, ...serviceFields(form) });
      return { ok: true };
    });
    return context.json({ ok: true });
  });
}
