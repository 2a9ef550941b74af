/*
 * Builds the writing form of a topic from a stored draft and sends its text through that draft.
 * Typing saves the draft, and submitting hands its id and body to `send`, which throws unless the
 * server's reply repeats what was sent. A draft marked as pending locks the field, so the next
 * submit checks on the same text. The handlers and `settle` share that one draft object, and
 * `settle` has to run again after each change of its state.
 */
import { followSaving } from "../forms/kept-mark";
import { tellWhenLeft } from "../forms/left-form";
import { versionList } from "../forms/version-list";
import { bindWritingLine } from "../forms/writing-line";
import { elementOf, html } from "../kit/html";
import { isRecord, messageOf } from "../kit/records";
import { longestMessage } from "../model/longest-texts";
import { type ComposedMessage, type GroupCompose, openDemoGroupCompose, versionsHint } from "./demo-group-compose";
import type { TopicMessage, TopicPlace, TopicsPage } from "./topic-records";

/** Offers the unfinished texts of other windows. */
async function otherVersions(
  page: TopicsPage,
  place: TopicPlace,
  draft: GroupCompose,
  isSent: (id: string) => boolean,
): Promise<HTMLElement[]> {
  const versions = draft.hasVersions && !draft.value.pending ? await draft.versions() : [];
  // Drops this window's own text, blank texts, and texts whose id is already among the topic's
  // messages, which would otherwise be offered for sending twice.
  const others = versions.filter(({ value, isCurrent }) => !isCurrent && value.body.trim() && !isSent(value.id));
  if (others.length === 0) return [];
  const list = versionList({
    hint: versionsHint,
    versions: others.map(({ value, revision }) => ({
      revision,
      text: value.body.slice(0, 80),
      remove: () => draft.remove(revision),
    })),
    restore: (revision) => page.send(() => draft.restore(revision), place),
    tell: page.tell,
  });
  return [list];
}

/** The field for the next message of a topic, or for a question about one of its materials. */
export async function topicComposer(
  page: TopicsPage,
  place: TopicPlace & { topic: string },
  messages: TopicMessage[],
): Promise<HTMLElement[]> {
  const { owner, group, api, tell } = page;
  const { topic, source: sourceMessage = null } = place;
  const draft = await openDemoGroupCompose({ owner, group: group.id, topic, sourceMessage });
  const isSent = (id: string) => messages.some((message) => message.id === id);
  // These values are taken before the submit below, which may change the draft. The form therefore
  // reads `draft.value.body` anew instead of using `text`.
  const { id: waiting, body: text, pending } = draft.value;
  // only the answer was lost: the message is in the list, and its draft is done
  if (pending && isSent(waiting)) await draft.submit(text, async () => undefined);

  const label = sourceMessage ? "Вопрос к выбранному материалу" : "Сообщение";
  // An HTML parser drops one line break right after the opening textarea tag. The break written
  // here is the one it drops, so a draft that begins with an empty line keeps it.
  const form = elementOf(
    html`<form data-draft><textarea name="body" rows="1" required maxlength="${longestMessage}" autocomplete="off" dir="auto" placeholder="${label}" aria-label="${label}">
${draft.value.body}</textarea><button type="submit"></button></form>`,
  ) as HTMLFormElement;
  const field = form.querySelector("textarea") as HTMLTextAreaElement;
  const submit = form.querySelector("button") as HTMLButtonElement;

  function settle(isSending = false): void {
    const isWaiting = draft.value.pending === true;
    field.readOnly = isWaiting || isSending;
    submit.ariaDisabled = isSending ? "true" : null;
    submit.textContent = isWaiting ? "Проверить отправку" : "Отправить";
    // the class shows an arrow in place of the button's text, which is needed here
    if (!isSending) form.classList.toggle("message-form", !isWaiting);
  }
  settle();

  async function send({ id, body }: ComposedMessage): Promise<void> {
    const path = sourceMessage ? "/topics/comment" : "/topics/post";
    // The draft's id goes with the message, and `isSent` later looks for this same id in the list.
    const reply = await api(path, { group: group.id, topic, sourceMessage, id, body });
    const wanted = { ok: true, id, topicId: topic, sourceMessage };
    // Each field must be strictly equal: for a plain message, a reply without `sourceMessage`
    // gives undefined, not null, and counts as unconfirmed.
    const isConfirmed = isRecord(reply) && Object.entries(wanted).every(([name, value]) => reply[name] === value);
    if (!isConfirmed) throw new Error("Сервер не подтвердил сообщение");
  }

  bindWritingLine(field, page.notice);
  field.oninput = () => {
    if (page.isCurrent())
      followSaving(form, draft.save(field.value)).then(
        () => tell(""),
        (error) => tell(messageOf(error)),
      );
  };
  form.onsubmit = async (event) => {
    event.preventDefault();
    // The required attribute accepts a text of spaces only, so blank text is stopped here.
    if (!field.value.trim() || !page.isCurrent()) return;
    const text = "Нет подтверждения, что сообщение в теме отправлено. Оно сохранено: откройте тему ещё раз.";
    const sending = page.send(() => tellWhenLeft(() => draft.submit(field.value, send), { ...page, text }), place);
    settle(true);
    await sending;
    // Reads `pending` again: an unconfirmed message leaves the field locked and the button
    // offering a check.
    settle();
  };
  return [...(await otherVersions(page, place, draft, isSent)), form];
}
