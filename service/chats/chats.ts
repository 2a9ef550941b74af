/*
 * Stores conversations, their members, messages and marks, and serves the routes that open a
 * personal chat and change its settings. Work on a conversation starts with `openChat`, which
 * checks membership and blocks and returns the `Chat` that `addMessage` takes. What both sides
 * share, such as the lifetime of messages, is in the row of the chat, while settings, drafts and
 * reading times are in the row of the member. Drafts carry revisions, which `endDraft` and the
 * draft option compare to tell a late copy from a new text. Messages that are deleted or expire
 * lose their content but keep their rows, so that places in the history stay valid.
 */
import { randomUUID } from "node:crypto";
import type { Hono } from "hono";
import { voiceMessage } from "../../src/model/attachment-names";
import { chatThemes, messageDays } from "../../src/model/chat-options";
import { memberships } from "../../src/model/communities";
import { endedRevision, goesOnFrom, joinRevisions } from "../../src/model/draft-revision";
import { longestMessage } from "../../src/model/longest-texts";
import { haveVisit, visitTitle } from "../beauty/beauty-booking";
import { choiceOf, readBody, textOf } from "../body";
import { oneOf } from "../database";
import { isAnswered, isOffered } from "../market/listings";
import { acceptedFrom, isBlocked } from "../privacy";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";

/** Personal chats, groups and channels share one table and one range of ids, and so do their messages. */
export const tables = `
  create table if not exists chats (
    id text primary key,
    scope text not null check (scope in ('chat', 'group')),
    ttl integer not null default 0,
    -- for a personal chat: its two members, the smaller id first
    first text references accounts (id) on delete cascade,
    second text references accounts (id) on delete cascade,
    context text not null default '',
    listing text,
    section text not null default 'chats',
    -- for a group, forum or channel
    owner text references accounts (id),
    title text not null default '',
    topic text not null default '',
    format text not null default '',
    access text not null default 'open',
    description text not null default '',
    rules text not null default '',
    country text not null default '',
    city text not null default '',
    district text not null default '',
    lat real,
    lng real,
    radius text not null default '',
    created integer not null,
    revision integer not null default 0,
    unique (first, second)
  );
  create index if not exists chats_groups on chats (created, id) where scope = 'group';
  create table if not exists members (
    chat text not null references chats (id) on delete cascade,
    account text not null references accounts (id) on delete cascade,
    status text not null default 'accepted' ${oneOf("status", [...memberships, "invited"])},
    note text not null default '',
    inviter text,
    -- when the member's access ends
    expires integer,
    pinned integer not null default 0,
    archived integer not null default 0,
    favorite integer not null default 0,
    mute_until integer not null default 0,
    theme text not null default 'mint',
    draft text not null default '',
    draft_revision text not null default '',
    sent_revision text not null default '',
    read_at integer not null default 0,
    -- the same on the page of a forum, which has entries of its own
    entries_read_at integer not null default 0,
    primary key (chat, account)
  ) without rowid;
  create index if not exists members_account on members (account, status);
  create index if not exists members_asking on members (chat) where status = 'pending';
  create table if not exists messages (
    id text primary key,
    chat text not null references chats (id) on delete cascade,
    sender text not null references accounts (id),
    body text not null,
    media text,
    reply_to text,
    -- always increases within a chat, so it orders the messages and can mark a position between them
    created integer not null,
    expires integer,
    edited integer not null default 0,
    deleted integer not null default 0,
    forwarded integer not null default 0,
    pinned integer not null default 0,
    revision integer not null default 0,
    receipt_revision integer not null default 0
  );
  create unique index if not exists messages_chat on messages (chat, created);
  create index if not exists messages_expires on messages (expires) where expires is not null;
  create index if not exists messages_media on messages (media) where media is not null;
  -- the marks of one reader on one message
  create table if not exists marks (
    message text not null references messages (id) on delete cascade,
    account text not null references accounts (id) on delete cascade,
    receipt integer not null default 0,
    favorite integer not null default 0,
    hidden integer not null default 0,
    reaction text,
    primary key (message, account)
  ) without rowid;
  -- of ten thousand marks, only a few have a reaction
  create index if not exists marks_reactions on marks (message, reaction) where reaction is not null;`;

/**
 * A conversation as one of its members sees it, joined from the chat and that member's row.
 * Another member gets a different `peer` and `access_expires`, so it must not be reused for
 * somebody else.
 */
export interface Chat {
  id: string;
  scope: "chat" | "group";
  /**
   * In milliseconds; 0 means that messages don't expire.
   */
  ttl: number;
  /** The other member of a personal chat. */
  peer: string | null;
  /**
   * Null for a personal chat, as `personalChat` sets no owner.
   */
  owner: string | null;
  format: string;
  section: string;
  /** When this member's access to a group ends. */
  access_expires: number | null;
}

/** Opens a conversation for one of its members. Others can't learn whether it exists. */
export function openChat(service: Service, account: string, scope: unknown, target: unknown): Chat {
  // Any scope but "group" is read as a personal chat, and the scope must match the stored one. An
  // invited or pending member, or one whose access has ended, finds no row.
  const chat = service.one<Chat>(
    `select chats.id, scope, ttl, owner, format, section, members.expires as access_expires,
       case account when first then second else first end as peer
     from members join chats on chats.id = chat
     where chat = ? and account = ? and scope = ? and status = 'accepted' and (expires is null or expires > ?)`,
    typeof target === "string" ? target : "",
    account,
    scope === "group" ? "group" : "chat",
    service.now(),
  );
  // `peer` is null for a group, so blocks count only between two people. Every cause ends in the
  // same refusal.
  if (!chat || (chat.peer && isBlocked(service, account, chat.peer))) {
    throw new Refusal(403, "Доступ к переписке закрыт.");
  }
  return chat;
}

/**
 * Returns the id of the personal chat of two people, and creates it if there is none. It appears in the peer's list
 * with its first message.
 */
export function personalChat(service: Service, account: string, peer: string): string {
  const { one, run, atomic, now } = service;
  // Sorted, so that the unique pair of columns allows one chat per two people: "b" with "a" and
  // "a" with "b" both look for ("a", "b"). The caller has to rule out that both are the same
  // person.
  const [first, second] = account < peer ? [account, peer] : [peer, account];
  // Looking for the chat and creating it belong together; otherwise two requests could both find
  // none.
  return atomic(() => {
    let id = one<{ id: string }>("select id from chats where first = ? and second = ?", first, second)?.id;
    if (!id) {
      id = randomUUID();
      run(
        "insert into chats (id, scope, first, second, created) values (?, 'chat', ?, ?, ?)",
        id,
        first,
        second,
        now(),
      );
    }
    // A member who is there already keeps the row with its settings. The peer gets none here:
    // `addMessage` adds it.
    run("insert or ignore into members (chat, account) values (?, ?)", id, account);
    return id;
  });
}

/**
 * `id` is chosen by the caller, which lets a repeated message be recognised. `body` is stored as
 * given, so it has to be trimmed and checked for length before.
 */
interface NewMessage {
  id: string;
  body: string;
  media?: string | null;
  replyTo?: string | null;
  isForwarded?: boolean;
}

/** Writes a message if the account may write there. The caller has to check the right to the file. */
export function addMessage(service: Service, account: string, chat: Chat, message: NewMessage): void {
  const { one, run, now } = service;
  const { media = null } = message;
  if (chat.format === "Канал" && chat.owner !== account) {
    throw new Refusal(403, "В канале публикует только его владелец.");
  }
  // Ids are unique across all chats, so the search isn't limited to this one. A repeat by the same
  // sender is refused too: a caller that wants to answer it with success must recognise it first.
  const known = one<{ sender: string }>("select sender from messages where id = ?", message.id);
  if (known) {
    // the code tells the sender's device that its own message hasn't arrived under this id
    const code = known.sender === account ? undefined : "id-taken";
    throw new Refusal(403, "Сообщение с таким номером уже есть.", { code });
  }
  // Without a file the comparison with null finds no row, and the message doesn't count as voice.
  const file = one<{ name: string }>("select name from files where id = ?", media);
  const isVoice = file?.name.startsWith(voiceMessage);
  if (isVoice && chat.peer && !acceptedFrom(service, chat.peer, account).voice) {
    // the person accepts other messages, only not this kind
    throw new Refusal(415, "Собеседник не принимает голосовые сообщения.");
  }
  const last = one<{ created: number | null }>("select max(created) as created from messages where chat = ?", chat.id);
  // The time must be unique and rising within the chat. If the last message has 1000 and the clock
  // says 1000 or 900, this one gets 1001. In an empty chat the maximum is null and the clock
  // decides.
  const created = Math.max(now(), (last?.created ?? 0) + 1);
  // must exist before the message, because a trigger informs the members
  if (chat.peer) run("insert or ignore into members (chat, account) values (?, ?)", chat.id, chat.peer);
  // The expiry is worked out from `created` once and stored, so a later change of the chat's timer
  // doesn't touch messages that exist.
  run(
    `insert into messages (id, chat, sender, body, media, reply_to, created, expires, forwarded)
     values (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    message.id,
    chat.id,
    account,
    message.body,
    media,
    message.replyTo ?? null,
    created,
    chat.ttl ? created + chat.ttl : null,
    message.isForwarded ? 1 : 0,
  );
}

/**
 * What the server remembers of one member's text in one chat, across all the devices of that
 * person.
 */
interface KnownDraft {
  draft: string;
  /** Of the draft; of the text that was sent or deleted last when there is none. */
  draft_revision: string;
  /**
   * Kept apart from `draft_revision`, because a message can be sent while the draft of another
   * device stays.
   */
  sent_revision: string;
}

/**
 * Falls back to empty values when the account has no row in the chat, so callers needn't handle a
 * missing member.
 */
const draftOf = ({ one }: Service, chat: string, account: string): KnownDraft =>
  one<KnownDraft>(
    "select draft, draft_revision, sent_revision from members where chat = ? and account = ?",
    chat,
    account,
  ) ?? { draft: "", draft_revision: "", sent_revision: "" };

/** Removes the draft that a message was, on whichever of the sender's devices it was typed. */
export function endDraft(service: Service, account: string, chat: string, revision: string, body?: string): void {
  const { draft, draft_revision } = draftOf(service, chat, account);
  // Either the revision goes on from the kept draft, or the text is the same. An empty draft must
  // not count as the same text as an empty body. Without `body` only the revision decides.
  const isSame = goesOnFrom(revision, draft_revision) || (draft && draft.trim() === body);
  // The sent revision is stored even if the draft stays, so that late copies of the sent text are
  // recognised. If the draft ends, its revision is joined with the old one, so that neither is
  // forgotten.
  service.run(
    "update members set sent_revision = ?, draft = ?, draft_revision = ? where chat = ? and account = ?",
    revision,
    isSame ? "" : draft,
    isSame ? joinRevisions(endedRevision(revision), draft_revision) : draft_revision,
    chat,
    account,
  );
}

/**
 * Keeps the row with its place and its link to the original of a reply, because devices recognise their own messages
 * by these.
 */
export function deleteMessage({ run, atomic }: Service, id: string): void {
  // Doesn't check who asks; the caller has to. Reactions go with the text, while receipts,
  // favourites and hidden marks stay.
  atomic(() => {
    run("update messages set deleted = 1, body = '', media = null, pinned = 0 where id = ?", id);
    run("update marks set reaction = null where message = ?", id);
  });
}

/** Deletes the texts of expired messages. Their rows keep the places in the history. */
export function hourly({ run, now }: Service): void {
  // The second condition skips rows that are empty already, so each run changes only what has
  // expired since the last. Messages without an expiry never match, because a comparison with null
  // isn't true.
  run("update messages set body = '', media = null where expires <= ? and (body <> '' or media is not null)", now());
}

/**
 * Only true and 1 switch something on. The text "true" gives 0.
 */
const flag = (value: unknown) => (value === true || value === 1 ? 1 : 0);
const dayMs = 86_400_000;
const mostPinned = 5;
/**
 * Turns a value from the request into what is stored. The keys are also the names of columns in
 * `members`, so both must change together.
 */
const options = {
  pinned: flag,
  archived: flag,
  favorite: flag,
  // Negative numbers pass, as in -1. Anything that isn't a whole number ends the muting with 0.
  mute_until: (value: unknown) => (Number.isSafeInteger(value) ? value : 0),
  theme: (value: unknown) => choiceOf(value, chatThemes),
};

export function routes(app: Hono<Env>, service: Service): void {
  const { one, run, atomic } = service;

  // Leaves out the chat in question, so that pinning a pinned chat again isn't counted against the
  // limit.
  const countOtherPinned = (chat: string, account: string): number =>
    one<{ count: number }>(
      "select count(*) as count from members where account = ? and chat <> ? and pinned > 0 and status = 'accepted'",
      account,
      chat,
    )?.count ?? 0;

  /**
   * SQL: whether the two have a deal. People who offer something, answer an offer or have booked a visit can be
   * contacted about it, even if they refuse new conversations.
   */
  const isAboutDeal = (account: string, peer: string, listing: string | null): boolean =>
    one(
      `select 1 where ${isAnswered("@account", "@peer")} or ${haveVisit("@account", "@peer")} or exists (select 1 from listings
         where id = @listing and owner = @peer and allow_messages = 1 and ${isOffered("listings")})`,
      { account, peer, listing, now: service.now() },
    ) !== undefined;

  app.post("/api/chats", async (context) => {
    const body = await readBody(context);
    const { account } = context.var;
    const peer = textOf(body.peer, 100);
    // A profile that doesn't say anything about messages counts as allowing them.
    const person = one<{ allowed: number }>(
      "select coalesce(json_extract(profile, '$.allow_messages'), 1) as allowed from accounts where id = ?",
      peer,
    );
    // A block gets the same answer as an account that doesn't exist.
    if (!person || peer === account || isBlocked(service, account, peer)) {
      throw new Refusal(404, "Пользователь не найден.");
    }
    const topic = textOf(body.context, 300);
    const listing = textOf(body.listing, 100) || null;
    // The check for earlier messages needs the id of the chat, so the chat is opened first and the
    // refusal is thrown inside the same atomic step.
    const id = atomic(() => {
      const chat = personalChat(service, account, peer);
      // Any message will do, from either side, even a deleted one, since its row stays. Who has
      // already been in contact isn't stopped by the setting.
      const isStarted = one("select 1 from messages where chat = ? limit 1", chat);
      if (!person.allowed && !isStarted && !isAboutDeal(account, peer, listing))
        throw new Refusal(403, "Пользователь не принимает личные сообщения.");
      // Opening the chat without a subject leaves the one it has. A new subject replaces the old
      // one, together with listing and section.
      if (topic || listing) {
        // A listing takes precedence: with one, even a topic that begins with "Beauty: " lands in
        // the market section.
        const section = listing ? "market" : topic.startsWith("Beauty: ") ? "beauty" : "chats";
        const about = visitTitle(service, topic.replace("Beauty: ", ""), account, peer) ?? topic;
        run("update chats set context = ?, listing = ?, section = ? where id = ?", about, listing, section, chat);
      }
      return chat;
    });
    return context.json({ id });
  });

  app.post("/api/chat-options", async (context) => {
    const { scope, target, action, value, revision } = await readBody(context);
    const { account } = context.var;
    const chat = openChat(service, account, scope, target);
    // In the order of the last two placeholders of the statements below, which put the new value
    // before them.
    const where = [chat.id, account];
    switch (action) {
      case "pinned":
      case "archived":
      case "favorite":
      case "mute_until":
      case "theme":
        // With four others pinned this one becomes the fifth and is accepted; with five it is
        // refused. Unpinning skips the check.
        if (action === "pinned" && flag(value) && countOtherPinned(chat.id, account) >= mostPinned) {
          throw new Refusal(409, `Закрепить можно до ${mostPinned} чатов. Открепите один из них.`);
        }
        // A column name can't be bound as a parameter. The case labels above limit it to five
        // known names.
        run(`update members set ${action} = ? where chat = ? and account = ?`, options[action](value), ...where);
        break;
      case "ttl":
        // In a personal chat either of the two may change the timer, and it holds for both.
        if (chat.scope === "group" && chat.owner !== account) {
          throw new Refusal(403, "Изменить таймер может создатель группы.");
        }
        // Compares strictly in milliseconds, so 7 days must come as the number 604800000. Null or
        // an empty text matches nothing, not even 0 days.
        if (!messageDays.some((days) => days * dayMs === value)) {
          throw new Refusal(400, "Неверный срок.");
        }
        run("update chats set ttl = ? where id = ?", value, chat.id);
        break;
      case "draft": {
        const draft = textOf(value, longestMessage);
        const own = textOf(revision, 200);
        // Read before anything is written, because the arriving revision is compared with the sent
        // one and the kept one. If either already contains it, nothing is stored. It is reported
        // as late only if its text isn't empty and differs from the kept draft.
        const known = draftOf(service, chat.id, account);
        // it was still on its way when a later text or its message came: that is no fault of the page
        if (own && [known.sent_revision, known.draft_revision].some((one) => goesOnFrom(one, own)))
          return context.json({ ok: true, isLate: draft !== "" && draft !== known.draft });
        // a text that nobody there has seen is not part of this one
        const all = joinRevisions(own, known.draft ? "" : known.draft_revision);
        // If the draft was empty, its old revision is carried along: "tablet_1" after
        // "desk_4-999_phone_3" becomes "tablet_1_desk_4-999_phone_3". Late copies from those
        // devices are then still recognised.
        run("update members set draft = ?, draft_revision = ? where chat = ? and account = ?", draft, all, ...where);
        break;
      }
      case "read_at":
      case "entries_read_at": {
        // Messages and forum entries are read separately, so each reading time is measured against
        // its own table.
        const written = action === "read_at" ? "messages" : "discussions";
        const newest = one<{ created: number | null }>(
          `select max(created) as created from ${written} where chat = ?`,
          chat.id,
        );
        // Never later than the newest entry, or a device whose clock is ahead would mark coming
        // messages as read. Without entries, or with a value that isn't a number, it is 0.
        const readAt = Math.min(Number(value) || 0, newest?.created ?? 0);
        // `max` with two arguments picks the larger value in SQLite, so a device that is behind
        // can't make messages unread again.
        run(`update members set ${action} = max(${action}, ?) where chat = ? and account = ?`, readAt, ...where);
        return context.json({ ok: true, readAt });
      }
      default:
        throw new Refusal(400, "Неверный запрос.");
    }
    return context.json({ ok: true });
  });
}
