/*
 * Keeps the topics of a group, their messages and the members' permissions in SQL tables, and
 * serves the routes that list, read, write and configure them. A request first opens the group,
 * then topicsOf loads its topics with the rights of the asking account, and topicOf or
 * readableTopic picks one, so an id from another group isn't found. Rights are worked out anew at
 * each request from the member's term in the group, the permissions and the links between
 * materials and discussions. Creating a topic and sending a message go through once, so a device
 * can repeat them under the same id.
 */
import { randomUUID } from "node:crypto";
import type { Hono } from "hono";
import { type TopicKind, topicKinds } from "../../src/model/communities";
import { longestMessage } from "../../src/model/longest-texts";
import { choiceOf, idOf, lastTime, neededText, readBody, textOf, wholeOf } from "../body";
import { type Chat, openChat } from "../chats/chats";
import { oneOf } from "../database";
import { once } from "../once";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";

/**
 * The topics of a group: materials for reading, and discussions. Some topics need a permission from the owner, which
 * can end. A device takes a 403 for the end of the access, so other refusals use other statuses.
 */
export const tables = `
  create table if not exists topics (
    id text primary key,
    chat text not null references chats (id) on delete cascade,
    title text not null,
    kind text not null ${oneOf("kind", topicKinds)},
    closed integer not null default 0,
    -- the discussion for questions about its materials
    comments_topic text references topics (id),
    restricted integer not null default 0,
    created integer not null
  );
  create index if not exists topics_chat on topics (chat, created);
  create table if not exists topic_messages (
    id text primary key,
    topic text not null references topics (id) on delete cascade,
    sender text not null references accounts (id),
    body text not null,
    -- the material to which this question belongs
    source_message text references topic_messages (id),
    created integer not null
  );
  create index if not exists topic_messages_topic on topic_messages (topic, created);
  create table if not exists topic_grants (
    topic text not null references topics (id) on delete cascade,
    account text not null references accounts (id) on delete cascade,
    expires integer,
    can_publish integer not null default 0,
    primary key (topic, account)
  ) without rowid;`;

/**
 * A topic joined with the permission of one account. The flags are integers, 0 or 1, as the
 * database stores them.
 */
interface TopicRow {
  id: string;
  title: string;
  kind: TopicKind;
  closed: number;
  comments_topic: string | null;
  restricted: number;
  /**
   * Tells a permission without an end from no permission at all, since expires is null in both
   * cases.
   */
  granted: number;
  expires: number | null;
  can_publish: number;
}

/** A topic with the rights of one member. */
interface Topic extends TopicRow {
  /** When the member's access ends, in ms; Infinity when it doesn't. */
  until: number;
  /** When the member's own permission for this topic ends, if the topic needs one. */
  grantedUntil: number;
  /**
   * True for the owner, or while a permission with can_publish lasts, even if the topic isn't
   * restricted.
   */
  canPublish: boolean;
}

const dayMs = 86_400_000;

export function routes(app: Hono<Env>, service: Service): void {
  const { one, all, run, atomic, now } = service;

  // Returns the topics that the account can't read, too, so that the list can show them as closed;
  // whoever needs a readable one must compare until with the time. It takes two passes, because
  // the limit of a discussion depends on the rows of other topics.
  function topicsOf(group: Chat, account: string): Topic[] {
    // The left join keeps topics without a permission, and the primary key of topic_grants allows
    // one row at most per topic and account, so no topic is doubled. Rowid settles the order of
    // topics made in the same millisecond.
    const rows = all<TopicRow>(
      `select topics.id, title, kind, closed, comments_topic, restricted,
         account is not null as granted, expires, coalesce(can_publish, 0) as can_publish
       from topics left join topic_grants on topic = topics.id and account = ?
       where chat = ? order by created, topics.rowid`,
      account,
      group.id,
    );
    const isOwner = group.owner === account;
    // No permission gives 0, which lies before any current time and so reads as ended; a null end
    // gives Infinity.
    const grantEnd = ({ granted, expires }: TopicRow) => (granted ? (expires ?? Number.POSITIVE_INFINITY) : 0);
    // An unrestricted topic sets no limit, whatever permissions are still stored for it.
    const ownEnd = (row: TopicRow) => (isOwner || !row.restricted ? Number.POSITIVE_INFINITY : grantEnd(row));
    // members may read a discussion when they may read the materials of at least one of its topics
    const discussed = new Map<string, number>();
    for (const row of rows) {
      if (row.comments_topic) {
        // The latest end wins: with materials that end at 100 and at 500 the discussion lasts
        // until 500. Materials closed to the account add 0, so a discussion that has no others is
        // closed, while one without any materials gets no entry and no limit.
        discussed.set(row.comments_topic, Math.max(discussed.get(row.comments_topic) ?? 0, ownEnd(row)));
      }
    }
    // The earliest of three ends counts. With a group term until 900, a permission until 700 and
    // materials until 500, until is 500, while grantedUntil remains 700.
    return rows.map((row) => ({
      ...row,
      until: Math.min(
        group.access_expires ?? Number.POSITIVE_INFINITY,
        ownEnd(row),
        discussed.get(row.id) ?? Number.POSITIVE_INFINITY,
      ),
      grantedUntil: ownEnd(row),
      canPublish: isOwner || (row.can_publish === 1 && grantEnd(row) > now()),
    }));
  }

  // Searches just the topics it is given, so a missing id, or one from another group, is a 404.
  function topicOf(topics: Topic[], id: unknown): Topic {
    const topic = topics.find((one) => one.id === id);
    if (!topic) throw new Refusal(404, "Тема недоступна");
    return topic;
  }

  // The moment of the end counts as ended. A topic that isn't in the group has already given 404,
  // so 403 speaks of the access alone.
  function readableTopic(topics: Topic[], id: unknown): Topic {
    const topic = topicOf(topics, id);
    if (topic.until <= now()) throw new Refusal(403, "Доступ к этой теме не предоставлен или срок закончился.");
    return topic;
  }

  // The owner's routes call this before they look for a topic, so other accounts get 403 whether
  // or not the topic exists.
  function openOwnGroup(account: string, id: unknown): Chat {
    const group = openChat(service, account, "group", id);
    if (group.owner !== account) throw new Refusal(403, "Настраивает владелец канала");
    return group;
  }

  // Infinity serves the comparisons in here; a reply shows an access without an end as null.
  // checkedAt comes from the same clock as the ends.
  const stamp = (until: number) => ({ checkedAt: now(), expiresAt: Number.isFinite(until) ? until : null });

  // Goes by the topic's own permission, not by the end of the group's term or of the linked
  // materials. Two days left give 3days, exactly one day gives 1day, and an ended or endless
  // permission gives undefined, which JSON leaves out.
  function reminderOf({ grantedUntil }: Topic) {
    const left = grantedUntil - now();
    if (left <= 0 || left > 3 * dayMs) return undefined;
    return { kind: left > dayMs ? "3days" : "1day", expiresAt: grantedUntil };
  }

  app.get("/api/group-topics", (context) => {
    const { account } = context.var;
    const group = openChat(service, account, "group", context.req.query("group"));
    const topics = topicsOf(group, account).map((topic) => {
      const { id, title, kind, closed, comments_topic, restricted, until, canPublish } = topic;
      const access = {
        restricted: restricted === 1,
        canRead: until > now(),
        canPublish,
        reminder: reminderOf(topic),
      };
      return { id, title, kind, closed, comments_topic, access };
    });
    // This is the member's term in the group; the end of a single topic comes with its messages.
    return context.json({ topics, access: stamp(group.access_expires ?? Number.POSITIVE_INFINITY) });
  });

  app.get("/api/group-topics/messages", (context) => {
    const { account } = context.var;
    const group = openChat(service, account, "group", context.req.query("group"));
    const topic = readableTopic(topicsOf(group, account), context.req.query("topic"));
    // The left join keeps messages that answer no material; they get null as source_topic.
    // Messages of the same millisecond stay in the order of insertion.
    const messages = all(
      `select message.id, message.sender, name as sender_name, message.body, message.source_message,
         source.topic as source_topic
       from topic_messages message join accounts on accounts.id = message.sender
         left join topic_messages source on source.id = message.source_message
       where message.topic = ? order by message.created, message.rowid`,
      topic.id,
    );
    return context.json({ messages, access: stamp(topic.until) });
  });

  app.post("/api/group-topics/create", async (context) => {
    // requestId is the key, and the rest of the form, the group included, is what a repeat must
    // match.
    const { requestId, ...form } = await readBody(context);
    const { account } = context.var;
    // A repeat has to get the first reply: another run of the callback would draw new ids and add
    // the topics again.
    const reply = once(service, { account, call: "topic", key: idOf(requestId), body: form }, () => {
      const group = openOwnGroup(account, form.group);
      const title = neededText(form.title, 120, "Название темы");
      const kind = choiceOf(form.kind, topicKinds);
      // A topic is closed by the value true alone; a missing field or the text "true" leaves it
      // open.
      const closed = form.closed === true ? 1 : 0;
      if (form.withDiscussion === true && kind !== "materials") {
        throw new Refusal(400, "Отдельное обсуждение бывает только у материалов.");
      }
      // The names in topic match the placeholders of the statement. restricted isn't set, so a new
      // topic starts with the default 0, without a need for permissions.
      const add = (topic: { kind: string; closed: number; comments: string | null }): string => {
        const id = randomUUID();
        run(
          `insert into topics (id, chat, title, kind, closed, comments_topic, created)
           values (@id, @chat, @title, @kind, @closed, @comments, @created)`,
          { id, chat: group.id, title, created: now(), ...topic },
        );
        return id;
      };
      // The discussion is inserted first, because the row of the materials refers to its id. It
      // starts open for writing even when the materials are closed.
      const comments = form.withDiscussion === true ? add({ kind: "discussion", closed: 0, comments: null }) : null;
      const id = add({ kind, closed, comments });
      return { requestId, group_id: group.id, id, title, kind, closed, comments_topic: comments };
    });
    return context.json(reply);
  });

  /** The permissions for a topic that haven't ended, as a text to compare. */
  const grantsOf = (topic: string) =>
    JSON.stringify(
      all(
        "select account, expires from topic_grants where topic = ? and (expires is null or expires > ?) order by account",
        topic,
        now(),
      ),
    );

  /** A discussion that loses its materials stays closed to those who couldn't read them: their limits become its own. */
  function keepLimits(group: Chat, materials: Topic, discussion: Topic): void {
    // These accounts are enough: configure calls this for restricted materials that are the last
    // to refer to the discussion, so apart from the owner nobody without a row here could read it.
    // Ended permissions are dropped below.
    const permitted = all<{ account: string }>("select account from topic_grants where topic = ?", materials.id);
    // Has to run before the writes below and while the link still exists, since until is taken
    // from both. With materials until 500 and the discussion's earlier permission until 300, the
    // result is 300.
    const readers = permitted
      .map(({ account }) => ({ account, until: topicOf(topicsOf(group, account), discussion.id).until }))
      .filter(({ until }) => until > now());
    run("update topics set restricted = 1 where id = ?", discussion.id);
    // The old rows go first: they may name accounts that can't read the discussion now, and those
    // that stay would clash with the primary key.
    run("delete from topic_grants where topic = ?", discussion.id);
    for (const { account, until } of readers) {
      const expires = Number.isFinite(until) ? until : null;
      // can_publish stays 0, which takes nothing away, because members write in an open discussion
      // without it.
      run("insert into topic_grants (topic, account, expires) values (?, ?, ?)", discussion.id, account, expires);
    }
  }

  // Sets closed and the link together, so a form without commentsTopic removes the link.
  app.post("/api/group-topics/configure", async (context) => {
    const form = await readBody(context);
    const { account } = context.var;
    const group = openOwnGroup(account, form.group);
    const topics = topicsOf(group, account);
    const topic = topicOf(topics, form.topic);
    const comments = form.commentsTopic ? topicOf(topics, form.commentsTopic) : null;
    // two discussions that refer to each other would both disappear from the list
    if (comments && (topic.kind !== "materials" || comments.kind !== "discussion")) {
      throw new Refusal(400, "Вопросы к материалам задают в теме-обсуждении.");
    }
    // The discussion that this change unlinks; undefined if there was none or if it stays the
    // same.
    const left = topics.find(({ id }) => id === topic.comments_topic && id !== comments?.id);
    // When other topics still refer to the discussion, their materials go on setting its limit,
    // and it needs none of its own.
    const isLeftAlone = !topics.some(({ id, comments_topic }) => comments_topic === left?.id && id !== topic.id);
    // The limits, the permissions and the link belong together: a change of the link alone could
    // open the discussion to all members.
    atomic(() => {
      if (left && isLeftAlone && topic.restricted) keepLimits(group, topic, left);
      // the discussion comes back as it was left, and newcomers of the materials read it, too
      if (comments?.restricted && topic.restricted && grantsOf(topic.id) === grantsOf(comments.id))
        run("update topics set restricted = 0 where id = ?", comments.id);
      // Comes after keepLimits, which still needs the old link to find out who reads the
      // discussion.
      run(
        "update topics set closed = ?, comments_topic = ? where id = ?",
        form.closed === true ? 1 : 0,
        comments?.id ?? null,
        topic.id,
      );
    });
    return context.json({ ok: true });
  });

  /** Whether the account may write here; the page uses the same rule. */
  function mayWrite(group: Chat, topic: Topic, account: string, isQuestion: boolean): boolean {
    // A closed topic takes posts from the owner and questions from nobody, whatever permission a
    // member has.
    if (topic.closed) return group.owner === account && !isQuestion;
    // The right to publish matters for the materials of a channel; elsewhere each member who can
    // read an open topic may write.
    return group.format !== "Канал" || topic.kind === "discussion" || topic.canPublish;
  }

  // Both routes share one handler; they differ in whether the message must belong to a material.
  for (const call of ["post", "comment"] as const) {
    app.post(`/api/group-topics/${call}`, async (context) => {
      const { id, ...form } = await readBody(context);
      const { account } = context.var;
      const key = idOf(id);
      // The call name is the same for both routes, so posts and questions draw their ids from one
      // set.
      const reply = once(service, { account, call: "topic-message", key, body: form }, () => {
        const group = openChat(service, account, "group", form.group);
        const topics = topicsOf(group, account);
        const topic = readableTopic(topics, form.topic);
        const body = neededText(form.body, longestMessage, "Сообщение");
        const isQuestion = call === "comment";
        if (!mayWrite(group, topic, account, isQuestion)) throw new Refusal(400, "Тема только для чтения");
        // A plain post is stored without a source, even if the form names one.
        const source = isQuestion ? textOf(form.sourceMessage, 100) : null;
        if (isQuestion) {
          const material = one<{ topic: string }>("select topic from topic_messages where id = ?", source);
          const parent = topics.find((one) => one.id === material?.topic);
          // The material is looked up by id alone, so its topic must be found in this group and
          // must refer to this discussion. Its until is checked as well: a discussion shared by
          // two materials may be open through one while the other is closed to the member.
          if (parent?.comments_topic !== topic.id || parent.until <= now()) {
            throw new Refusal(404, "Исходный материал недоступен");
          }
        }
        // once is given the account, but the id is the primary key for all accounts, so another
        // sender may have used it. This gives a 409 instead of a failed insert.
        if (one("select 1 from topic_messages where id = ?", key)) {
          throw new Refusal(409, "Такая запись уже есть.", { code: "request-taken" });
        }
        run(
          "insert into topic_messages (id, topic, sender, body, source_message, created) values (?, ?, ?, ?, ?, ?)",
          key,
          topic.id,
          account,
          body,
          source,
          now(),
        );
        return { ok: true, id: key, topicId: topic.id, sourceMessage: source };
      });
      return context.json(reply);
    });
  }

  app.get("/api/group-topics/topic-access", (context) => {
    const { account } = context.var;
    const group = openOwnGroup(account, context.req.query("group"));
    const topic = topicOf(topicsOf(group, account), context.req.query("topic"));
    // The comparison id <> ? is 0 for the owner's row, which puts it first; the others follow by
    // name.
    const members = all(
      `select id, name from members join accounts on id = account
       where chat = ? and status = 'accepted' order by id <> ?, name`,
      group.id,
      account,
    );
    // Permissions of people who are no longer accepted members are left out, and so are ended
    // ones, though their rows remain. The condition on chat is needed because an account can be a
    // member of several groups.
    const grants = all<{ can_publish: number }>(
      `select account as member, topic_grants.expires as expiresAt, can_publish
       from topic_grants join members using (account)
       where topic = ? and chat = ? and status = 'accepted'
         and (topic_grants.expires is null or topic_grants.expires > ?)`,
      topic.id,
      group.id,
      now(),
    );
    return context.json({
      access: { restricted: topic.restricted === 1 },
      members,
      grants: grants.map(({ can_publish, ...grant }) => ({ ...grant, canPublish: can_publish === 1 })),
    });
  });

  /** Finds the topic of a form that only the owner may send. */
  function ownTopic(account: string, form: Record<string, unknown>) {
    const group = openOwnGroup(account, form.group);
    return { group, topic: topicOf(topicsOf(group, account), form.topic) };
  }

  app.post("/api/group-topics/topic-access/configure", async (context) => {
    const form = await readBody(context);
    const { topic } = ownTopic(context.var.account, form);
    // The permissions stay stored when the restriction is lifted, so those that haven't ended
    // apply again once it returns.
    run("update topics set restricted = ? where id = ?", form.restricted === true ? 1 : 0, topic.id);
    return context.json({ ok: true });
  });

  app.post("/api/group-topics/topic-access/grant", async (context) => {
    const form = await readBody(context);
    const { account } = context.var;
    const { group, topic } = ownTopic(account, form);
    const member = textOf(form.member, 100);
    const isMember = one(
      "select 1 from members where chat = ? and account = ? and status = 'accepted'",
      group.id,
      member,
    );
    // The owner is refused as well: topicsOf gives the owner full rights without a row.
    if (!isMember || member === account) throw new Refusal(404, "Участник не найден.");
    const end = form.expiresAt ?? null;
    // A missing or null end means no end. The earliest allowed value is now() + 1, because an end
    // equal to the current time already counts as over.
    const expires =
      end === null ? null : wholeOf(end, now() + 1, lastTime, "Срок доступа должен заканчиваться в будущем.");
    // A second permission for the same member replaces the first one whole: a form with a new end
    // but without canPublish takes the right to publish away.
    run(
      `insert into topic_grants (topic, account, expires, can_publish) values (?, ?, ?, ?)
       on conflict (topic, account) do update set expires = excluded.expires, can_publish = excluded.can_publish`,
      topic.id,
      member,
      expires,
      form.canPublish === true ? 1 : 0,
    );
    return context.json({ ok: true });
  });

  app.post("/api/group-topics/topic-access/revoke", async (context) => {
    const form = await readBody(context);
    const { topic } = ownTopic(context.var.account, form);
    // Membership isn't checked, so the permission of somebody who has left can be removed, too.
    // Without a matching row nothing changes and the reply is the same.
    run("delete from topic_grants where topic = ? and account = ?", topic.id, textOf(form.member, 100));
    return context.json({ ok: true });
  });
}
