/*
 * Draws the topics of a group as rows that open them and, for a manager, adds a form that creates
 * a topic. The form is filled from a stored draft, and each edit is saved to it. Submitting goes
 * through the same draft, whose `pending` state fixes the fields until the server has confirmed
 * the request. `settle` derives what is enabled from that state and the chosen kind, so it runs
 * after every change of either.
 */
import { followSaving } from "../forms/kept-mark";
import { tellWhenLeft } from "../forms/left-form";
import { dateWithYear } from "../kit/formats";
import { elementOf, elementsOf, html, type Markup } from "../kit/html";
import { partsOf } from "../kit/parts";
import { messageOf } from "../kit/records";
import { openTopicCreation, type TopicInput } from "./topic-create";
import { placeButton } from "./topic-place";
import type { GroupTopic, TopicsPage } from "./topic-records";

/** The list of a group's topics, where its owner also creates new ones. */

function lineOf({ kind, closed, access }: GroupTopic): string {
  // The order matters: a restricted topic that can't be read is shown as closed, and one that can
  // be read as open by permission, whatever its kind.
  if (!access.canRead) return "Доступ закрыт";
  if (access.restricted) return "Доступ по разрешению";
  if (kind === "discussion") return "Обсуждение";
  return closed ? "Материалы · только чтение" : "Материалы";
}

function reminderOf({ canRead, reminder }: GroupTopic["access"]): Markup | false {
  // A topic that can't be read gets no reminder, even if one is present.
  if (!canRead || !reminder) return false;
  const left = reminder.kind === "1day" ? "суток" : "3 дней";
  return html`<p class="term" role="status" data-icon="term">Доступ к теме закончится в течение ${left}. До ${dateWithYear(reminder.expiresAt)}. Для продления свяжитесь с владельцем.</p>`;
}

function row(topic: GroupTopic): Markup {
  const { id, title, kind, access } = topic;
  const icon = access.restricted ? "lock" : kind === "discussion" ? "chats" : "note";
  return html`<li class="topic${!access.canRead && " closed"}" data-icon="${icon}">${placeButton(
    { topic: id },
    html`${access.restricted && html`<span class="glyph">🔒 </span>`}${title}`,
  )}<p>${lineOf(topic)}</p>${reminderOf(access)}</li>`;
}

/** Leaves out the discussions of materials, which are opened from their materials. */
function topicList(topics: GroupTopic[]): Markup {
  // A topic with `comments_topic` "b" hides the row with id "b". Topics without a linked
  // discussion add only an empty value here, which matches no id.
  const discussions = new Set(topics.map(({ comments_topic }) => comments_topic));
  const shown = topics.filter(({ id }) => !discussions.has(id));
  if (shown.length === 0) return html`<p class="hint">Тем пока нет</p>`;
  return html`<ul class="topics">${shown.map(row)}</ul>`;
}

async function creationForm(page: TopicsPage): Promise<HTMLFormElement> {
  const { owner, group, api, tell } = page;
  const draft = await openTopicCreation({ owner, group: group.id });
  const form = elementOf(html`<form data-draft><h3>Новая тема</h3>
    <label>Название темы<input name="title" required maxlength="120" autocomplete="off"></label>
    <label>Вид темы<select name="kind"><option value="materials">Материалы</option><option value="discussion">Обсуждение</option></select></label>
    <label><input type="checkbox" name="closed"><span>Только чтение</span></label>
    <label><input type="checkbox" name="withDiscussion"><span>Создать отдельное обсуждение</span></label>
    <button type="submit"></button></form>`) as HTMLFormElement;
  const part = partsOf(form);
  const title = part<HTMLInputElement>("[name=title]");
  const kind = part<HTMLSelectElement>("[name=kind]");
  const closed = part<HTMLInputElement>("[name=closed]");
  const discussion = part<HTMLInputElement>("[name=withDiscussion]");
  const submit = part<HTMLButtonElement>("[type=submit]");

  function settle(isSending = false): void {
    const isFixed = draft.pending || isSending;
    for (const field of [title, kind, closed, discussion]) field.disabled = isFixed;
    // Only ever adds a lock: a fixed form stays fixed, and a discussion can't have a separate
    // discussion.
    discussion.disabled ||= kind.value !== "materials";
    submit.disabled = isSending;
    submit.textContent = draft.pending ? "Проверить создание" : "Создать тему";
  }
  const input = (): TopicInput => ({
    title: title.value,
    kind: kind.value === "discussion" ? "discussion" : "materials",
    closed: closed.checked,
    withDiscussion: discussion.checked,
  });

  // Null when nothing is stored, and the form then keeps its initial values.
  const kept = draft.value;
  if (kept) {
    title.value = kept.title;
    kind.value = kept.kind;
    closed.checked = kept.closed;
    discussion.checked = kept.withDiscussion;
  }
  // Runs after the fields are filled, because it reads the chosen kind.
  settle();

  form.oninput = () => {
    if (draft.pending || !page.isCurrent()) return;
    // Unchecks the box before saving, as the draft refuses a discussion that asks for another one.
    // A blank title may be saved here, but is refused on submit.
    if (kind.value !== "materials") discussion.checked = false;
    settle();
    followSaving(form, draft.save(input())).then(
      () => tell(""),
      (error) => tell(messageOf(error)),
    );
  };
  form.onsubmit = async (event) => {
    event.preventDefault();
    if (!page.isCurrent()) return;
    // Read once, before the fields are locked, so the values sent are those at the moment of
    // submitting.
    const topic = input();
    const text = "Нет подтверждения, что тема создана. Она сохранена: откройте «Темы и материалы» ещё раз.";
    // The empty place stands for the list itself, as in the button that leads back to all topics.
    const sending = page.send(() => tellWhenLeft(() => draft.submit(topic, api), { ...page, text }), {});
    settle(true);
    await sending;
    // Unlocks the fields unless the request is still pending, in which case only the button
    // becomes usable, to check on it.
    settle();
  };
  return form;
}

export async function topicListPage(page: TopicsPage, topics: GroupTopic[]): Promise<HTMLElement[]> {
  const list = elementsOf(html`<h3 class="unseen">Темы</h3>${topicList(topics)}`);
  // Only a manager's page opens the creation draft.
  return page.isManager ? [...list, await creationForm(page)] : list;
}
