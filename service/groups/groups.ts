/*
 * Serves groups, which are chats rows with the scope 'group', from the catalogue through
 * membership to the entries of their discussions. One members row per group and account holds a
 * person's standing as pending, invited, accepted or rejected. The routes read it with statusOf
 * and change it through setMember, apart from a declined invitation, which deletes the row. Broken
 * rules are thrown as Refusal with an HTTP status and a text for the reader. Creating a group and
 * posting an entry run inside once under an id from the client, so a request sent again after a
 * lost answer doesn't insert twice.
 */
import { randomUUID } from "node:crypto";
import type { Hono } from "hono";
import { groupAccesses, groupFormats } from "../../src/model/communities";
import { longestMessage } from "../../src/model/longest-texts";
import { choiceOf, idOf, neededText, pointOf, readBody, textOf } from "../body";
import { openChat } from "../chats/chats";
import { once } from "../once";
import { isApart, isBlocked, isContact } from "../privacy";
import { Refusal } from "../refusal";
import { readPlace } from "../searched-place";
import { insertRow, type Service } from "../service";
import type { Env } from "../session";

/** Communities. Each is a conversation with the scope "group"; forums also have topics. */
export const tables = `
  create table if not exists discussions (
    id text primary key,
    chat text not null references chats (id) on delete cascade,
    author text not null references accounts (id),
    parent text not null default '',
    title text not null default '',
    body text not null,
    created integer not null
  );
  create index if not exists discussions_chat on discussions (chat, created);`;

/**
 * Names just the columns that the code here reads. The query behind it selects all columns of
 * chats, so an object holds more at run time than this type tells.
 */
interface Group {
  id: string;
  title: string;
  owner: string;
  access: string;
  format: string;
  description: string;
  rules: string;
}

/** The number of communities on a page of the catalogue. */
const pageSize = 100;

/** The invitations that wait for this person's answer. */
export const readInvitations = ({ all }: Service, account: string) =>
  all(
    `select chats.id, title, coalesce(name, '') as name from members join chats on chats.id = chat
       left join accounts on accounts.id = inviter
     where members.account = @account and status = 'invited' and not ${isApart("inviter", "@account")}`,
    { account },
  );

export function routes(app: Hono<Env>, service: Service): void {
  const { one, all, run, now } = service;

  // The scope condition matters: the id of a private conversation gets the same 404 as an unknown
  // id. Membership isn't checked here, so a caller that needs it has to look at statusOf or go
  // through openChat.
  function readGroup(id: unknown): Group {
    const group = one<Group>("select * from chats where id = ? and scope = 'group'", textOf(id, 100));
    if (!group) throw new Refusal(404, "Сообщество не найдено.");
    return group;
  }
  // An unknown group fails with 404 before ownership is compared, so 403 means that the group
  // exists but belongs to someone else.
  function readOwnGroup(id: unknown, account: string): Group {
    const group = readGroup(id);
    if (group.owner !== account) throw new Refusal(403, "Это может только создатель сообщества.");
    return group;
  }
  // Gives undefined when there is no row, that is for a person who never applied or has declined
  // an invitation. A rejected person keeps a row, so the two cases stay apart.
  const statusOf = (group: string, account: string) =>
    one<{ status: string }>("select status from members where chat = ? and account = ?", group, account)?.status;

  /** Adds a member. What was written before doesn't count as unread. */
  function setMember(group: string, account: string, status: string, note = "", inviter: string | null = null): void {
    // An existing row is overwritten as a whole: accepting an invitation resets the inviter to
    // null and the note to its default. Both read marks jump to the newest message and entry, or
    // to 0 in an empty group. Calling this for someone whose status stays the same would therefore
    // mark unread messages as read, so callers compare the status first.
    run(
      `insert into members (chat, account, status, note, inviter, read_at, entries_read_at)
         values (@group, @account, @status, @note, @inviter,
           coalesce((select max(created) from messages where chat = @group), 0),
           coalesce((select max(created) from discussions where chat = @group), 0))
       on conflict (chat, account) do update set status = excluded.status, note = excluded.note,
         inviter = excluded.inviter, read_at = excluded.read_at, entries_read_at = excluded.entries_read_at`,
      { group, account, status, note, inviter },
    );
  }

  // Both catalogue queries select these same columns, so that their rows fit into one list. SQLite
  // gives demoOnly as 1 or 0, not as a boolean.
  const fields = `chats.id, title, topic, format, access, description, rules, city, district, owner,
    (select name from accounts where id = owner) as author, chats.id like 'demo-group-%' as demoOnly`;
  // groups for trying things out are listed only when the service isn't public
  const isListed = `scope = 'group'${service.settings.site ? " and chats.id not like 'demo-group-%'" : ""}`;
  const isWanted = "matches(@words, title, topic, description) and is_inside(@place, country, city, district)";

  /**
   * Communities with the reader's membership or application come first, then all others, the newest first, page by
   * page.
   */
  app.get("/api/groups", (context) => {
    // The search text and the page cursor are taken out first; what remains of the query string
    // goes to readPlace.
    const { q, after, ...query } = context.req.query();
    const wanted = {
      account: context.var.account,
      now: now(),
      pageSize,
      words: q ?? "",
      place: JSON.stringify(readPlace(service, context.var.account, query)),
    };
    // Used twice: as the source of the reader's own groups and as the list of ids to leave out of
    // the others, so no group appears in both. Invited people are excluded from it, so a group
    // with an open invitation stays among the others with a null membership.
    const own = `from members join chats on chats.id = chat
      where account = @account and ${isListed} and status <> 'invited'`;
    // The cursor is the id of the last group on the previous page. An id that isn't found gives
    // undefined, and the answer is then the first page again.
    const last = after && one<{ created: number; id: string }>("select created, id from chats where id = ?", after);
    // Own groups come only with the first page, without a limit; on later pages they would be
    // repeated. For an accepted member, ended is 1 when expires is 5000 and the time is 6000, but
    // null when expires is null, because SQL compares null to null.
    const standing = last
      ? []
      : all<{ ended: number | null }>(
          `select ${fields}, status as membership, status = 'accepted' and expires <= @now as ended
           ${own} and ${isWanted} order by chats.created desc, chats.id desc`,
          wanted,
        );
    // Pages continue from a (created, id) pair instead of an offset, so groups created meanwhile
    // don't shift them. After a last row of (500, 'b'), the rows (500, 'a') and (400, 'z') follow,
    // while (500, 'c') doesn't. Without a cursor the largest safe integer lies above any real
    // creation time and lets all groups through. The spread of last must stay at the end to
    // replace these starting values.
    const others = all(
      `select ${fields}, null as membership from chats
       where ${isListed} and (created, id) < (@created, @id) and id not in (select chat ${own}) and ${isWanted}
       order by created desc, id desc limit @pageSize`,
      { ...wanted, created: Number.MAX_SAFE_INTEGER, id: "", ...last },
    );
    // The 1, 0 or null from SQL becomes either ended: true or no key at all, so a client can
    // simply test whether it is there.
    return context.json([...standing.map(({ ended, ...row }) => (ended ? { ...row, ended: true } : row)), ...others]);
  });

  app.post("/api/groups", async (context) => {
    // The request id serves as the key and is kept out of the body that once receives, which
    // describes only the group itself.
    const { requestId, ...form } = await readBody(context);
    const { account } = context.var;
    const reply = once(service, { account, call: "group", key: idOf(requestId), body: form }, () => {
      // The radius stays text, and an empty one means that none was given. The check is a negated
      // range because text such as "abc" becomes NaN, which fails both comparisons and is refused;
      // "0.05" is refused too, while "5" passes.
      const radius = textOf(form.radius, 10);
      if (radius && !(Number(radius) >= 0.1 && Number(radius) <= 20_000)) {
        throw new Refusal(400, "Радиус: от 0,1 до 20 000 км.");
      }
      // All fields are checked while this object is built, before the first insert, so a refused
      // form leaves neither a group nor a membership behind.
      const group = {
        id: randomUUID(),
        owner: account,
        title: neededText(form.title, 120, "Название"),
        topic: neededText(form.topic, 100, "Тема"),
        format: choiceOf(form.format, groupFormats),
        access: choiceOf(form.access, groupAccesses),
        description: neededText(form.description, 2000, "Описание"),
        rules: textOf(form.rules, 2000).trim(),
        country: textOf(form.country, 100).trim(),
        city: textOf(form.city, 100).trim(),
        district: textOf(form.district, 100).trim(),
        ...pointOf(form),
        radius,
        created: now(),
      };
      insertRow(service, "chats", { ...group, scope: "group" });
      // The creator gets an ordinary accepted row, so queries over members find him too. Ownership
      // itself is read from chats.owner.
      setMember(group.id, account, "accepted");
      return { id: group.id };
    });
    return context.json(reply);
  });

  app.post("/api/groups/join", async (context) => {
    const form = await readBody(context);
    const { account } = context.var;
    const group = readGroup(form.group);
    if (isBlocked(service, account, group.owner)) throw new Refusal(403, "Вступить в это сообщество нельзя.");
    const status = statusOf(group.id, account);
    // a rejected person can join after the community was opened, or apply again if it is closed
    if (status === "rejected" && group.access === "open")
      throw new Refusal(403, "Доступ ограничен владельцем сообщества.");
    // In a closed group an invited person is accepted at once, since the owner has already agreed,
    // while someone without a row becomes pending. Someone accepted earlier stays accepted even if
    // the group has been closed since.
    const membership =
      group.access === "open" || status === "invited" || status === "accepted" ? "accepted" : "pending";
    // Joining again with an unchanged result writes nothing: the read marks and the note of a
    // waiting application stay as they were, and the reply is the same as before.
    if (status !== membership) setMember(group.id, account, membership, textOf(form.note, 500).trim());
    return context.json({ ok: true, membership });
  });

  app.get("/api/groups/requests", (context) => {
    const group = readOwnGroup(context.req.query("group"), context.var.account);
    return context.json(
      all(
        `select account as user_id, name, coalesce(json_extract(profile, '$.role'), '') as role,
           coalesce(json_extract(profile, '$.city'), '') as city, note
         from members join accounts on id = account where chat = ? and status = 'pending' order by name`,
        group.id,
      ),
    );
  });

  // Settles an application. A repeated decision passes silently, so a client may send it again:
  // accepted after accepted changes nothing, but rejected after accepted gets 409. An invited
  // person has made no application and is answered like someone without a row.
  function decide(group: Group, user: unknown, status: string): void {
    const member = textOf(user, 100);
    const old = statusOf(group.id, member);
    if (!old || old === "invited") throw new Refusal(404, "Заявка не найдена.");
    if (old === "pending") setMember(group.id, member, status);
    // the creator has decided otherwise on another device
    else if (old !== status) throw new Refusal(409, "Заявка уже рассмотрена.");
  }

  app.post("/api/groups/requests", async (context) => {
    const form = await readBody(context);
    const group = readOwnGroup(form.group, context.var.account);
    decide(group, form.user, choiceOf(form.status, ["accepted", "rejected"]));
    return context.json({ ok: true });
  });

  // Does the same as the route above with the decision fixed to accepted, but expects the person
  // in member instead of user.
  app.post("/api/groups/approve", async (context) => {
    const form = await readBody(context);
    decide(readOwnGroup(form.group, context.var.account), form.member, "accepted");
    return context.json({ ok: true });
  });

  app.get("/api/group-info", (context) => {
    // openChat decides whether this account may see the group; readGroup alone would answer
    // anyone.
    const { id } = openChat(service, context.var.account, "group", context.req.query("target"));
    const { owner, format, description, rules } = readGroup(id);
    // The expression id <> owner is 0 for the creator and 1 for the rest, which puts the creator
    // first and sorts the others by name. The arguments follow the order of the question marks,
    // hence the owner twice.
    const members = all(
      `select id, name, case id when ? then 'Создатель' else 'Участник' end as role
       from members join accounts on id = account where chat = ? and status = 'accepted' order by id <> ?, name`,
      owner,
      id,
      owner,
    );
    return context.json({ group: { owner, format, description, rules }, members });
  });

  app.get("/api/group-invite", (context) => context.json(readInvitations(service, context.var.account)));

  /** Fails when this person accepts no invitation from the inviter, and says how he can still get in. */
  function needInvitable(peer: string, inviter: string, { title, access }: Group): void {
    const row = one<{ policy: string | null; allowed: string | null }>(
      `select json_extract(profile, '$.invite_policy') as policy, json_extract(profile, '$.invite_allow') as allowed
       from accounts where id = ?`,
      peer,
    );
    // An unknown account and a block give the same answer, so the inviter can't tell them apart.
    if (!row || isBlocked(service, peer, inviter)) throw new Refusal(403, "Пригласить этого человека нельзя.");
    const { policy, allowed } = row;
    if (policy === "all") return;
    const ownWay = `Он может ${access === "open" ? "вступить сам" : "подать заявку"}: «${title}» есть в разделе «Сообщества».`;
    if (policy === "none") throw new Refusal(403, `Этот человек не принимает приглашения. ${ownWay}`);
    // A policy that is missing or has another value falls through to the contacts rule. With
    // "selected" and no stored list, the list counts as empty and nobody is welcome.
    const isWelcome =
      policy === "selected"
        ? (JSON.parse(allowed ?? "[]") as string[]).includes(inviter)
        : isContact(service, peer, inviter);
    if (!isWelcome)
      throw new Refusal(
        403,
        `Этот человек принимает приглашения только от ${policy === "selected" ? "тех, кого выбрал" : "своих контактов"}, а вас среди них нет. ${ownWay}`,
      );
  }

  app.post("/api/group-invite", async (context) => {
    const form = await readBody(context);
    const { account } = context.var;
    // One route serves both sides: without a peer, the caller answers an invitation of his own;
    // with a peer, he must own the group and is inviting someone.
    if (form.peer === undefined) {
      const group = readGroup(form.group);
      const isAccepted = choiceOf(form.action, ["accept", "decline"]) === "accept";
      const status = statusOf(group.id, account);
      // Declining deletes the row, so the person can be invited or apply later as if nothing had
      // happened. Repeats are harmless: accepting when already accepted and declining without an
      // invitation both end in ok. Only accepting without an invitation or membership fails.
      if (status === "invited") {
        if (isAccepted) setMember(group.id, account, "accepted");
        else run("delete from members where chat = ? and account = ?", group.id, account);
      } else if (isAccepted && status !== "accepted") throw new Refusal(404, "Приглашение больше не действует.");
      return context.json({ ok: true });
    }
    const group = readOwnGroup(form.group, account);
    const peer = textOf(form.peer, 100);
    const status = statusOf(group.id, peer);
    // An application and an invitation together mean that both sides agree, so the person is
    // accepted at once and his invitation policy isn't asked. Someone accepted or already invited
    // is left untouched, while a rejected person can still be invited.
    if (status === "pending") setMember(group.id, peer, "accepted");
    else if (status !== "accepted" && status !== "invited") {
      needInvitable(peer, account, group);
      setMember(group.id, peer, "invited", "", account);
    }
    return context.json({ ok: true });
  });

  app.get("/api/discussions", (context) => {
    const { id } = openChat(service, context.var.account, "group", context.req.query("group"));
    // Topics carry a title and sort before all untitled messages. With topics created at 100 and
    // 200 and messages at 150 and 250, the order is 200, 100, 150, 250; parent tells which topic a
    // message belongs to.
    return context.json(
      all(
        `select discussions.id, parent, title, name, discussions.created, body
         from discussions join accounts on accounts.id = author where chat = ?
         -- the newest topic first, and the messages in a topic in their order
         order by title = '', case title when '' then discussions.created else -discussions.created end`,
        id,
      ),
    );
  });

  app.post("/api/discussions", async (context) => {
    const { id, ...form } = await readBody(context);
    const { account } = context.var;
    const reply = once(service, { account, call: "discussion", key: idOf(id), body: form }, () => {
      const group = openChat(service, account, "group", form.group);
      if (group.format === "Канал" && group.owner !== account)
        throw new Refusal(403, "В канале публикует только его владелец.");
      const body = neededText(form.body, longestMessage, "Текст");
      const title = form.title === undefined ? "" : neededText(form.title, 120, "Название темы");
      const parent = textOf(form.parent, 100);
      // A parent has to be an entry of the same group that has no parent itself, so threads are
      // one level deep and an id from another group is refused.
      const isTopic =
        !parent || one("select 1 from discussions where id = ? and chat = ? and parent = ''", parent, group.id);
      if (!isTopic) throw new Refusal(404, "Тема не найдена.");
      // The key of once includes the account, so the same id may already have been used by someone
      // else. This check answers with 409 where the insert would fail on the primary key.
      if (one("select 1 from discussions where id = ?", id)) throw new Refusal(409, "Такая запись уже есть.");
      run(
        "insert into discussions (id, chat, author, parent, title, body, created) values (?, ?, ?, ?, ?, ?, ?)",
        id,
        group.id,
        account,
        parent,
        title,
        body,
        now(),
      );
      return { ok: true, id };
    });
    return context.json(reply);
  });
}
