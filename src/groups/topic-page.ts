/*
 * Puts together one topic's page from messages that were requested beforehand. The place decides
 * what is shown: the topic by itself, the general chat of a linked discussion, or the questions
 * about one material. Access is checked first, then the messages are awaited, filtered and
 * followed by the composer or a read-only hint. The message list stays empty until `start` is
 * called with a scroller, because its cards are mounted and scrolled to only then.
 */
import { mountNearCards } from "../forms/near-cards";
import { elementOf, elementsOf, html, type Markup } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { messageTextHtml } from "../kit/message-text";
import { memberName } from "../model/person";
import { mountTopicAccessControls } from "./topic-access-controls";
import { topicComposer } from "./topic-composer";
import { placeButton } from "./topic-place";
import type { GroupTopic, TopicMessage, TopicPlace, TopicsPage } from "./topic-records";
import { topicSettings } from "./topic-settings";

/** The page of a topic: materials, or a discussion. Questions about materials are in the discussion linked to them. */

export interface TopicPageParts {
  topics: GroupTopic[];
  place: TopicPlace & { topic: string };
  /** Requested in advance. */
  messages: Promise<TopicMessage[]>;
  /** The messages of the topic whose materials are discussed. */
  materials: Promise<TopicMessage[]>;
}

export interface DrawnPage {
  parts: HTMLElement[];
  /** The topics whose messages the page shows. */
  topics: string[];
  /** To be called once the page is on the screen. */
  start?: (place: StartPlace) => void;
}

interface StartPlace {
  scroller: HTMLElement;
  life: Lifetime;
  /** The user was writing here until now. */
  isWriting: boolean;
}

const textButton = html` class="text-button"`;

/**
 * `materials` is always the topic that owns the discussion, also while the discussion is open, so
 * both tabs lead to the same pair of places.
 */
function tabs(materials: GroupTopic, isDiscussion: boolean): Markup | false {
  if (!materials.comments_topic) return false;
  const current = html` class="active" aria-current="true"`;
  return html`<nav class="chat-filters" aria-label="Разделы темы">${placeButton(
    { topic: materials.id },
    "Материалы",
    isDiscussion ? undefined : current,
  )}${placeButton(
    { topic: materials.comments_topic, parent: materials.id },
    "Обсуждение",
    isDiscussion ? current : undefined,
  )}</nav>`;
}

/** The materials that were asked about, in the order of their first questions. */
function askedMaterials(topic: string, parent: string, messages: TopicMessage[], materials: TopicMessage[]): Markup {
  // A Map keeps the order of insertion, and raising a count does not move its key: questions about
  // a, b, a give a with 2, then b with 1.
  const counts = new Map<string, number>();
  for (const { source_message, source_topic } of messages) {
    if (source_message && source_topic === parent) counts.set(source_message, (counts.get(source_message) ?? 0) + 1);
  }
  const found = [...counts].flatMap(([id, count]) => {
    // Questions whose material is not in the list get no button, since there is no text to label
    // it with.
    const material = materials.find((one) => one.id === id);
    // Spreading splits the text by code points, so the cut at 90 can't halve an emoji stored as a
    // surrogate pair.
    return material ? [{ id, label: `${[...material.body].slice(0, 90).join("")} · ${count}` }] : [];
  });
  if (found.length === 0) return html``;
  return html`<h3>Обсуждения материалов</h3><div>${found.map(({ id, label }) =>
    placeButton({ topic, parent, source: id }, label, html` class="choice" data-icon="note"`),
  )}</div>`;
}

/**
 * Links run both ways: a question leads to its material, highlighted there, and a message in a
 * topic with a linked discussion leads to the place where it can be asked about.
 */
function entry(message: TopicMessage, topic: GroupTopic, owner: string, highlighted?: string): Markup {
  const { id, sender, sender_name, body, source_message, source_topic } = message;
  const name = sender === owner ? "Вы" : memberName(sender_name);
  return html`<article class="entry" data-entry="${id}"${id === highlighted && html` aria-label="Выбранный материал" data-highlighted`}><b class="sender-name" dir="auto">${name}</b><p dir="auto">${messageTextHtml(body)}</p>${
    source_message &&
    source_topic &&
    placeButton(
      { topic: source_topic, highlighted: source_message },
      "К исходному материалу",
      html` class="icon-only" data-icon="note"`,
    )
  }${
    topic.comments_topic &&
    placeButton({ topic: topic.comments_topic, source: id, parent: topic.id }, "Задать вопрос", textButton)
  }</article>`;
}

/** The same rule as in the service. */
function mayWrite({ group, isManager }: TopicsPage, topic: GroupTopic, isQuestion: boolean): boolean {
  // In a closed topic a manager may still post, but nobody may ask about a material, not even the
  // manager.
  if (topic.closed) return isManager && !isQuestion;
  return isManager || group.format !== "Канал" || topic.kind === "discussion" || topic.access.canPublish;
}

export async function topicPage(page: TopicsPage, drawn: TopicPageParts): Promise<DrawnPage> {
  const { topics, place } = drawn;
  const topic = topics.find(({ id }) => id === place.topic);
  if (!topic) throw new Error("Тема недоступна");
  // Found only if that topic names this one as its discussion. A `parent` in the place that
  // doesn't fit is ignored, and the page is drawn as a plain topic.
  const parent = topics.find(({ id, comments_topic }) => id === place.parent && comments_topic === topic.id);
  const head = elementOf(
    html`<div class="topic-head">${placeButton(
      {},
      html`<span class="glyph">‹ </span>Все темы`,
      html` class="icon-only" data-icon="back"`,
    )}<h3>${(parent ?? topic).title}</h3></div>`,
  );
  // Returns before any message is awaited, and reports no topics because no messages are shown.
  if (!topic.access.canRead) {
    const text = "Доступ к этой теме не предоставлен или срок закончился. Обратитесь к владельцу канала.";
    return { parts: [head, elementOf(html`<div class="empty"><p>${text}</p></div>`)], topics: [] };
  }

  // Without a parent the materials are not awaited, and the empty list stands in for them.
  const [messages, materials] = await Promise.all([drawn.messages, parent ? drawn.materials : []]);
  const { source } = place;
  const material = materials.find(({ id }) => id === source);
  // Also reached when a source is given without a fitting parent, as the materials are then empty.
  if (source && !material) throw new Error("Исходный материал недоступен");
  // A plain topic shows everything. A discussion shows the questions about the chosen source, or,
  // with none chosen, only messages whose `source_message` is null, so questions about materials
  // stay out of the general chat.
  const shown = messages.filter(({ source_message }) => !parent || source_message === (source ?? null));

  const parts = [head, ...elementsOf(html`${tabs(parent ?? topic, Boolean(parent))}`)];
  if (page.isManager) parts.push(mountTopicAccessControls(page, topic), topicSettings(page, topic, topics));
  if (parent) parts.push(elementOf(html`<h3>${source ? "Обсуждение материала" : "Общий чат темы"}</h3>`));
  if (parent && material) {
    const back = placeButton({ topic: parent.id, highlighted: material.id }, "К материалу", textButton);
    parts.push(...elementsOf(html`<blockquote dir="auto">${messageTextHtml(material.body)}</blockquote>${back}`));
  } else if (parent) parts.push(...elementsOf(askedMaterials(topic.id, parent.id, messages, materials)));
  // Created even if nothing is shown, because `start` mounts its cards here. In that case the hint
  // takes its place on the page.
  const list = elementOf(html`<div></div>`);
  parts.push(shown.length > 0 ? list : elementOf(html`<p class="hint">Сообщений пока нет</p>`));
  // The composer gets all messages, not just the shown ones, so that it finds a sent draft by its
  // id even when the filter hides that message.
  if (mayWrite(page, topic, Boolean(source))) parts.push(...(await topicComposer(page, place, messages)));
  else parts.push(elementOf(html`<p class="hint">Тема только для чтения</p>`));
  if (source && parent) {
    parts.push(elementOf(placeButton({ topic: topic.id, parent: parent.id }, "Без привязки к материалу", textButton)));
  }

  const start = ({ scroller, life, isWriting }: StartPlace) => {
    const cards = mountNearCards<TopicMessage>({
      root: list,
      scroller,
      life,
      attribute: "data-entry",
      blockName: "entries",
      key: ({ id }) => id,
      card: (message) => entry(message, topic, page.owner, place.highlighted),
    });
    cards.set(shown);
    // a conversation opens at its end
    const last = isWriting || topic.kind === "discussion" ? shown.at(-1) : undefined;
    // A highlighted message wins over the end of the conversation. If it is not among the shown
    // ones, the end is used, and with neither the scroll position is left alone.
    const seen = shown.find(({ id }) => id === place.highlighted) ?? last;
    if (seen) cards.reveal(seen);
  };
  // The parent is listed too, since its materials supply the quote or the buttons above the chat.
  return { parts, topics: parent ? [topic.id, parent.id] : [topic.id], start };
}
