/*
 * Finds the poll linked to a post, reads it afresh and draws it as a card. A vote or a closing
 * goes from the card through `change` to `send`, which reads the link again before it writes and
 * checks the reply as the first reading was checked.
 */
import { tellWhenLeft } from "../forms/left-form";
import { readFresh } from "../kit/fresh-read";
import { fill, html } from "../kit/html";
import { loadStyle } from "../kit/load-style";
import { onDemand } from "../kit/on-demand";
import { isRecord, textOf } from "../kit/records";
import type { PostView } from "./channel-post-view";
import { type ChatPoll, isChatPoll } from "./chat-poll-records";
import { pollCard } from "./chat-poll-ui";

function readPoll(reply: unknown, id: string): ChatPoll {
  // A well-formed poll with another id is refused too, so the card can't show or take over a
  // different poll.
  if (!isChatPoll(reply) || reply.id !== id) throw new Error("Не удалось загрузить данные");
  return reply;
}

/** Shows the poll of a post, where readers can also answer it. */
export async function openPostPoll(
  view: PostView,
  { canClose, notice }: { canClose: boolean; notice: (text: string, visibleMs?: number) => void },
): Promise<void> {
  const { owner } = view.identity;
  const readLinked = async () => {
    const reply = await view.read("poll");
    return isRecord(reply) ? textOf(reply.id) : "";
  };
  const id = await readLinked();
  // the device's copy may lack the reader's own answer
  const [reply] = await Promise.all([
    readFresh(`chat-polls?${new URLSearchParams({ id })}`, owner),
    onDemand(loadStyle("chat-cards")),
  ]);
  const { isCurrent } = view;
  // The reads above take time, and by now the place may belong to another view.
  if (!isCurrent()) return;
  const poll = readPoll(reply, id);

  /** Fails when the owner has linked another poll to the post meanwhile. */
  async function send(body: Record<string, unknown>): Promise<ChatPoll> {
    if ((await readLinked()) !== id) throw new Error("Опрос публикации изменился. Откройте его заново.");
    // `id` comes last, so no field of the body can point the change at another poll.
    return readPoll(await view.api("chat-polls", { ...body, id }), id);
  }
  const text = `Нет подтверждения, что изменение в опросе «${poll.question}» сохранено.`;
  // The text names the question because it may have to make sense after the reader has left the
  // poll.
  const change = (body: Record<string, unknown>) => tellWhenLeft(() => send(body), { isCurrent, notice, text });
  fill(view.root, html`<h3 class="unseen">Опрос к публикации</h3>`);
  view.root.append(
    pollCard(poll, {
      canClose,
      isCurrent,
      vote: (_, selection) => change({ action: "vote", selection }),
      close: () => change({ action: "close" }),
    }),
  );
}
