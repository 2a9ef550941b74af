/*
 * Runs two forms that take turns in `view.root`: one chooses the buttons under a published post,
 * the other creates a poll and links it. Both save through `writeButtons`, which reads the post's
 * actions again, puts the choices over them and writes the result. The caller then gets the saved
 * actions through `onChanged`. Ticks that aren't saved yet go along into the poll form and come
 * back when it is cancelled.
 */
import { createChanges } from "../forms/changes";
import { createFormRun } from "../forms/form-run";
import { tellWhenLeft } from "../forms/left-form";
import { orElse } from "../kit/faults";
import { readFresh } from "../kit/fresh-read";
import { fill, html } from "../kit/html";
import { loadStyle } from "../kit/load-style";
import { onDemand } from "../kit/on-demand";
import { messageOf } from "../kit/records";
import { textDigest } from "../kit/text-digest";
import type { ChannelPostActions } from "../model/chat-records";
import type { OfflineStore } from "../store/offline-store";
import { buttonFields, readButtonFields } from "./channel-button-fields";
import { type PostView, readActions } from "./channel-post-view";
import { type ChatPoll, isChatPoll } from "./chat-poll-records";
import { pollCreateForm } from "./chat-poll-ui";
import { openPollDraft, type PollDraft } from "./poll-form-draft";

const labels = {
  comments: "Комментарии",
  discuss: "Обсуждение",
  question: "Вопросы",
  direct: "Написать в директ",
  poll: "Опрос публикации",
};

export interface ButtonsEditorOptions {
  /** The current buttons. */
  actions: ChannelPostActions;
  /** Called with what is saved, also when its form was left meanwhile. */
  onChanged: (actions: ChannelPostActions, said: string) => void;
  notice: (text: string, visibleMs?: number) => void;
  store: OfflineStore;
}

interface EditorState extends ButtonsEditorOptions {
  /** Puts the choices over the buttons as they are now. */
  changes: ReturnType<typeof createChanges<ChannelPostActions>>;
}

/** The server's list of polls, with the post's own poll even when the list lacks it. */
async function readPolls({ address, identity }: PostView, pollId: string | null): Promise<ChatPoll[]> {
  const ask = (query: Record<string, string>) => readFresh(`chat-polls?${new URLSearchParams(query)}`, identity.owner);
  const reply = await ask({ scope: "group", target: address.group });
  // A reply that isn't a list counts as no polls, and entries that fail the guard are dropped.
  const polls = Array.isArray(reply) ? reply.filter(isChatPoll) : [];
  // Without its own poll in the list, the select would stand on the empty choice, and the form
  // would read as a post without a poll.
  if (!pollId || polls.some(({ id }) => id === pollId)) return polls;
  // A failure here costs only that one entry; the editor still opens with the rest.
  const linked = await ask({ id: pollId }).catch(orElse(null));
  return isChatPoll(linked) ? [...polls, linked] : polls;
}

/** Lets the owner choose the buttons under a published post. */
export async function openButtonsEditor(view: PostView, options: ButtonsEditorOptions): Promise<void> {
  const polls = await readPolls(view, options.actions.pollId);
  // The view may have moved on while the polls were read, and drawing would then overwrite what
  // stands there now. `changes` is made once, from the actions at the opening, and is carried
  // through later redraws, while `actions` may be replaced by unsaved ticks.
  if (view.isCurrent()) drawEditor(view, { ...options, changes: createChanges(options.actions) }, polls);
}

async function writeButtons(view: PostView, { changes }: EditorState, actions: ChannelPostActions) {
  // Read just before writing, so the choices are put over the buttons as the server has them now,
  // not as they were when the editor opened.
  const next = changes(readActions(await view.read("options")), actions);
  // The result comes from the server's answer, not from what was sent.
  return readActions(await view.write("options", { actions: next }));
}

function drawEditor(view: PostView, options: EditorState, polls: readonly ChatPoll[]): void {
  const { actions, onChanged, notice } = options;
  fill(
    view.root,
    html`<form id="postButtons">${buttonFields({ actions, labels, polls })}
      <p class="form-error" role="alert"></p><button type="submit">Сохранить кнопки</button></form>
      <button class="text-button" type="button" data-icon="plus">Создать опрос</button>`,
  );
  const form = view.root.querySelector("form") as HTMLFormElement;
  const create = view.root.querySelector("form + button") as HTMLButtonElement;

  // Bound by selector, so it comes after `fill` has put the form in place. `onChanged` is called
  // without asking whether the view is current, because the saving counts either way.
  createFormRun(notice)("#postButtons", async () => {
    const saved = await writeButtons(view, options, readButtonFields(form));
    onChanged(saved, "Кнопки этой публикации сохранены");
  });
  // The fields are read at the press, before the poll form replaces them; otherwise unsaved ticks
  // would be lost.
  create.onclick = () =>
    openPollForm(view, { ...options, actions: readButtonFields(form) }, polls).catch((error) =>
      view.say(messageOf(error), true),
    );
}

/** Asks for a new poll and links it to the post. The device keeps the draft until both are done. */
async function openPollForm(view: PostView, editor: EditorState, polls: readonly ChatPoll[]): Promise<void> {
  const { actions, onChanged, notice, store } = editor;
  const { group, post } = view.address;
  // The draft's target is a digest of the pair as JSON, which keeps the two ids apart:
  // `["a","bc"]` and `["ab","c"]` give different texts, where plain joining would give `abc` for
  // both.
  const [draft] = await Promise.all([
    openPollDraft({
      owner: view.identity.owner,
      scope: "group",
      store,
      isCurrent: view.isCurrent,
      target: `channel-post:${await textDigest(JSON.stringify([group, post]))}`,
    }),
    onDemand(loadStyle("chat-cards")),
  ]);
  if (!view.isCurrent()) return;
  const form = pollCreateForm({
    initial: draft.value,
    isCurrent: view.isCurrent,
    onDraftChange: draft.save,
    // `editor.actions` holds the ticks from the press on the create button, so the first form
    // returns as it was left.
    cancel: () => drawEditor(view, editor, polls),
    async create(poll) {
      // The poll is created first, because the link needs an existing id. When only the linking
      // fails, the next try sends both steps again with the draft's id, so the server has to take
      // a repeated id as the same poll.
      const send = async ({ id, question, options, multiple }: PollDraft) => {
        const form = { action: "create", scope: "group", target: group, id, question, options, multiple };
        await view.api("chat-polls", form);
        // Besides the poll, this saves the ticks that were brought along.
        return writeButtons(view, editor, { ...actions, pollId: id });
      };
      const { isCurrent } = view;
      const text = "Нет подтверждения, что опрос добавлен к публикации. Он сохранён: откройте «Создать опрос» ещё раз.";
      const saved = await tellWhenLeft(() => draft.submit(poll, send), { isCurrent, notice, text });
      onChanged(saved, "Опрос создан и добавлен к публикации");
    },
  });
  view.root.replaceChildren(form);
}
