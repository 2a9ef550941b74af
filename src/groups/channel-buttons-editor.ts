import type { ChannelPostActions } from "../chats/chat-records";
import { readFresh } from "../kit/fresh-read";
import { fill, html } from "../kit/html";
import { isRecord, messageOf, textOf } from "../kit/records";
import { type PostView, readActions } from "./channel-post-view";

const boxes = [
  ["comments", "Комментарии"],
  ["discuss", "Обсуждение"],
  ["question", "Вопросы"],
  ["direct", "Написать в директ"],
] as const;

export interface ButtonsEditorOptions {
  /** As they are now. */
  actions: ChannelPostActions;
  onChanged: (actions: ChannelPostActions, said: string) => void;
}

/** The owner chooses what readers can do under a post that is out already. */
export async function openButtonsEditor(view: PostView, { actions, onChanged }: ButtonsEditorOptions): Promise<void> {
  const channel = new URLSearchParams({ scope: "group", target: view.address.group });
  // a copy of the device may lack the newest poll, and saving would take it from the post
  const reply = await readFresh(`chat-polls?${channel}`, view.identity.owner);
  if (!view.isCurrent()) return;
  const polls = Array.isArray(reply) ? reply.filter(isRecord) : [];
  fill(
    view.root,
    html`<form><div class="ticks">${boxes.map(
      ([name, label]) =>
        html`<label><input type="checkbox" name="${name}"${actions[name] && html` checked`}><span>${label}</span></label>`,
    )}</div>
      <label>Опрос публикации<select name="pollId"><option value="">Без опроса</option>${polls.map(
        ({ id, question, closed }) =>
          html`<option value="${textOf(id)}"${id === actions.pollId && html` selected`}>${textOf(question)}${closed ? " · завершён" : ""}</option>`,
      )}</select></label>
      <button type="submit">Сохранить кнопки</button></form>`,
  );
  const form = view.root.querySelector("form") as HTMLFormElement;
  const submit = form.querySelector("[type=submit]") as HTMLButtonElement;

  function chosen(): ChannelPostActions {
    const fields = new FormData(form);
    const [comments, discuss, question, direct] = boxes.map(([name]) => fields.has(name)) as [
      boolean,
      boolean,
      boolean,
      boolean,
    ];
    return { comments, discuss, question, direct, pollId: String(fields.get("pollId")) || null };
  }

  form.onsubmit = async (event) => {
    event.preventDefault();
    if (submit.disabled) return;
    submit.disabled = true;
    try {
      const saved = readActions(await view.write("options", { actions: chosen() }));
      if (view.isCurrent()) onChanged(saved, "Кнопки этой публикации сохранены");
    } catch (error) {
      view.say(messageOf(error));
    } finally {
      submit.disabled = false;
    }
  };
}
