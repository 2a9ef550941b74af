import type { App } from "../app/app";
import { ownRow } from "../chats/own-row";
import { createFormRun } from "../forms/form-run";
import { tellWhenLeft } from "../forms/left-form";
import { createListRest } from "../forms/list-rest";
import { mountNearCards } from "../forms/near-cards";
import { createOnceForms } from "../forms/once-form";
import { openPanel } from "../forms/panel";
import { reportFault, unheard } from "../kit/faults";
import { date } from "../kit/formats";
import { fill, html, type Markup } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { isRecord, recordsOf, statusOf, textOf } from "../kit/records";
import { loading, unreadBadge } from "../kit/screen-parts";
import type { InboxRow } from "../model/chat-records";
import { longestMessage } from "../model/longest-texts";
import type { GroupRecord } from "./group-record";
import { createTopicAccessTransport, type TopicTransportOptions } from "./topic-access-transport";

/** The page of a forum: its topics, each with its answers. */

interface Entry {
  id: string;
  parent: string;
  title: string;
  name: string;
  created: number;
  body: string;
}

interface Topic extends Entry {
  replies: Entry[];
}

/** In the server's order. Answers to answers belong to no topic, and are left out. */
export function readTopics(reply: unknown): Topic[] {
  const rows = (Array.isArray(reply) ? reply : []).filter(isRecord).map((row) => ({
    id: textOf(row.id),
    parent: textOf(row.parent),
    title: textOf(row.title),
    name: textOf(row.name),
    created: Number(row.created),
    body: textOf(row.body),
  }));
  const topics = new Map(
    rows.filter(({ parent }) => !parent).map((row) => [row.id, { ...row, replies: [] as Entry[] }]),
  );
  for (const row of rows) topics.get(row.parent)?.replies.push(row);
  return [...topics.values()];
}

const answer = ({ name, created, body }: Entry): Markup =>
  html`<div class="entry"><p class="sender-name"><b dir="auto">${name}</b> · ${date(created)}</p><p class="plain-text" dir="auto">${body}</p></div>`;

const topicCard = ({
  id,
  title,
  name,
  created,
  body,
  replies,
}: Topic): Markup => html`<article class="card" data-topic="${id}">
  ${title && html`<h3 id="topic-${id}" dir="auto">${title}</h3>`}<p id="by-${id}">${name} · ${date(created)}</p><p class="message-text plain-text" dir="auto">${body}</p>
  ${replies.map(answer)}
  <button class="text-button" type="button" data-reply-topic="${id}" aria-describedby="topic-${id} by-${id}">Ответить в теме</button></article>`;

const wayToConversation = (unread: number): Markup => html`Переписка участников${unreadBadge(unread)}`;

/** What the page says of its forum. */
export type Forum = Pick<GroupRecord, "id" | "title" | "format" | "topic" | "description" | "rules" | "owner">;

const words = ({ format, topic, description, rules }: Forum): Markup =>
  html`<p class="hint">${[format, topic].filter(Boolean).join(" · ")}</p>
    ${description && html`<p class="plain-text" dir="auto">${description}</p>`}
    ${rules && html`<p class="hint plain-text" dir="auto">${rules}</p>`}`;

function page(group: Forum, owner: string): Markup {
  const { id, title } = group;
  return html`<div class="forum">
    <div class="page-head"><h1 dir="auto">${title}</h1><button class="icon-only" type="button" data-icon="refresh" data-group="${id}" title="Обновить">Обновить</button></div>
    <section class="forum-about">
      <button class="text-button" type="button" data-route="groups" data-icon="back"><span class="glyph">‹ </span>Все сообщества</button>
      <div class="forum-words">${words(group)}</div>
      <div>${group.owner === owner && html`<button class="choice" type="button" data-icon="request" data-group-requests="${id}">Заявки на вступление</button>`}
        <button class="choice" type="button" data-icon="note" data-group-topics="${id}">Темы и материалы</button>
        <button class="choice" type="button" data-icon="chats" data-conversation>${wayToConversation(0)}</button></div>
      <p class="hint">Материалы и отдельное обсуждение. Прежние записи форума остаются ниже.</p>
      <form id="discussionForm" class="card"><label>Название темы<input name="title" required maxlength="120" autocomplete="off" placeholder=" "></label>
        <label>Текст темы<textarea name="body" required maxlength="${longestMessage}" rows="3" autocomplete="off" placeholder=" "></textarea></label>
        <p class="form-error" role="alert"></p><button type="submit">Отправить</button></form>
    </section>
    <section class="forum-topics"><div class="topic-list"></div><div></div></section></div>`;
}

const nothing = html`<p>Здесь пока нет сообщений</p>`;

/** What a former member is told, and the way to the one who can let him in again. */
export const accessEnded = ({ owner: creator }: Pick<GroupRecord, "owner">, owner: string): Markup =>
  html`<p>Срок доступа закончился или доступ отозван. Продлить его может создатель сообщества.</p>
    ${creator !== owner && html`<button class="secondary" type="button" data-peer="${creator}">Написать создателю</button>`}`;

/** What the server tells of a forum. */
export interface ForumReading {
  discussions: unknown;
  /** Whether the device knows until when they may be read. Without storage it can't, and the forum works, too. */
  isTimed: boolean;
}

const accessTo = (
  app: App,
  owner: string,
  group: string,
  more: Pick<TopicTransportOptions, "isCurrent" | "onRevoked">,
) =>
  createTopicAccessTransport({
    owner,
    group,
    api: (path, body) => app.api(`group-topics${path.slice("/topics".length)}`, body, owner),
    ...more,
  });

/**
 * Reads the topics, and at the same time until when they may be read: once they are on the screen, the network may go at
 * any moment.
 */
export async function readForum(app: App, owner: string, group: string): Promise<ForumReading> {
  const access = accessTo(app, owner, group, { isCurrent: () => app.getOwner() === owner });
  const query = new URLSearchParams({ group });
  async function learnEnd(): Promise<boolean> {
    try {
      await access.request(`/topics?${query}`);
      return true;
    } catch (error) {
      if (statusOf(error) === 403) throw error;
      reportFault(error);
      return false;
    }
  }
  try {
    const [discussions, isTimed] = await Promise.all([app.api(`discussions?${query}`, undefined, owner), learnEnd()]);
    return { discussions, isTimed };
  } finally {
    access.close();
  }
}

export type ForumPage = ReturnType<typeof openForumPage>;

/**
 * Draws the forum and reads its topics, which the device doesn't keep: without a network the page has all the rest, and the way
 * to the conversation. `rows`: the chat list.
 */
export function openForumPage(
  app: App,
  owner: string,
  group: Forum,
  rows: Promise<readonly InboxRow[]>,
  life: Lifetime,
) {
  const { main } = app;
  fill(main, page(group, owner));
  main.scrollTop = 0;
  const root = main.querySelector(".topic-list") as HTMLElement;
  const list = mountNearCards<Topic>({
    root,
    scroller: main,
    life,
    attribute: "data-topic",
    key: ({ id }) => id,
    card: topicCard,
  });
  const isCurrent = () => !life.ended && app.getOwner() === owner;
  const rest = createListRest({
    place: root.nextElementSibling as HTMLElement,
    loading: loading(),
    read: readTopicsAgain,
    isCurrent,
  });
  let shown: unknown = null;

  function drawTopics(topics: Topic[], otherwise: Markup): void {
    list.set(topics);
    rest.show(topics.length === 0 && html`<div class="empty" role="status">${otherwise}</div>`);
  }

  /** Hides the topics when access has ended, but leaves the forms with their text. */
  function shut(): void {
    shown = null;
    drawTopics([], accessEnded(group, owner));
  }
  const access = accessTo(app, owner, group.id, { isCurrent, onRevoked: shut });
  life.own(access.close);

  function showTopics({ discussions, isTimed }: ForumReading): void {
    if (life.ended) return;
    if (isTimed) access.watchGroup();
    // an unchanged answer is the same object
    if (discussions === shown) return;
    shown = discussions;
    drawTopics(readTopics(discussions), nothing);
    markRead(discussions);
  }

  /** The chat list counts what is new here. A mark that gets lost is set at the next opening. */
  function markRead(reply: unknown): void {
    const newest = recordsOf(reply).reduce((last, { created }) => Math.max(last, Number(created) || 0), 0);
    if (newest <= (ownRow(app.state.chats, group.id)?.entries_read_at ?? 0)) return;
    const mark = { scope: "group", target: group.id, action: "entries_read_at", value: newest };
    app.api("chat-options", mark, owner).catch(unheard);
  }

  async function readTopicsAgain(): Promise<void> {
    try {
      showTopics(await readForum(app, owner, group.id));
    } catch (error) {
      if (statusOf(error) !== 403) throw error;
      if (isCurrent()) shut();
    }
  }
  life.listen(window, "quilba-online", () => {
    if (!shown) rest.refresh().catch(unheard);
  });

  const conversation = main.querySelector("[data-conversation]") as HTMLElement;
  conversation.onclick = () => app.route("chats", { chat: group.id });

  /** The row of a forum leads to this page and counts the messages of its conversation, too: here one finds them. */
  function showUnread(rows: readonly InboxRow[]): void {
    const row = rows.find(({ id }) => id === group.id);
    if (row && !life.ended) fill(conversation, wayToConversation(row.unread));
  }
  rows.then(showUnread).catch(unheard);
  life.listen(window, "quilba-inbox-loaded", () => showUnread(app.state.chats));
  life.listen(window, "quilba-inbox-changed", ({ detail }) => showUnread(detail.after));
  rest.refresh().catch(unheard);
  const forms = createOnceForms(owner, "forum");
  const send = (form: HTMLFormElement, fields: Record<string, unknown>) =>
    forms.send(form, (id) => app.api("discussions", { ...fields, id, group: group.id }, owner));
  forms.keep(main.querySelector("#discussionForm") as HTMLFormElement, group.id);
  createFormRun(app.notice)("#discussionForm", async ({ title, body }, form) => {
    const text = `Нет подтверждения, что тема в «${group.title}» отправлена. Она сохранена на странице форума.`;
    await tellWhenLeft(() => send(form, { title, body }), { isCurrent, notice: app.notice, text });
    await rest.refresh();
  });

  return {
    group,
    refresh: rest.refresh,
    /** Says what the forum is about, when that came later than the page. */
    describe: (forum: Forum): void => fill(main.querySelector(".forum-words") as HTMLElement, words(forum)),

    /** Asks for an answer to a topic. */
    reply(parent: string): void {
      const panel = openPanel(app, {
        title: "Ответить в теме",
        owner,
        isThere: () => !life.ended,
        content: html`<form id="replyForm"><label>Ответ<textarea name="body" required maxlength="${longestMessage}" rows="4" autocomplete="off"></textarea></label>
          <p class="form-error" role="alert"></p><button type="submit">Отправить</button></form>`,
      });
      forms.keep(panel.root.querySelector("#replyForm") as HTMLFormElement, parent);
      createFormRun(app.notice)("#replyForm", async ({ body }, form) => {
        await send(form, { body, parent });
        panel.close();
        await rest.refresh();
      });
    },
  };
}
