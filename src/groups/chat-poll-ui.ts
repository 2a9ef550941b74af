/*
 * Draws a poll as a card of radio buttons or checkboxes and sends what is checked through the
 * given `vote`. The choice lives in the inputs and is read when it is saved; the poll object stays
 * as it was. Saving, withdrawing and ending share one card action, which is locked for a closed
 * poll and draws the poll that comes back.
 */
import { elementOf, html } from "../kit/html";
import { uuid } from "../kit/ids";
import { createCardAction } from "./card-action";
import type { ChatPoll, PollOption } from "./chat-poll-records";

export { pollCreateForm } from "./poll-create-form";

export interface PollCardOptions {
  vote: (id: string, selection: number[]) => Promise<ChatPoll>;
  close: (id: string) => Promise<ChatPoll>;
  canClose?: boolean;
  isCurrent?: () => boolean;
  /** Draws the changed card; by default another card with these options. */
  draw?: (changed: ChatPoll) => HTMLElement;
}

/** The card of a poll, for its message and for the panel of a channel's post. */
export function pollCard(poll: ChatPoll, options: PollCardOptions): HTMLElement {
  const { vote, close, canClose = false, isCurrent = () => true } = options;
  const { id, question, multiple, voters, closed } = poll;
  // the same poll may be on the page twice, and radio buttons with one name switch each other off
  const name = `poll-${uuid()}`;
  const about = html`aria-describedby="${name}"`;
  // The share is a percentage of voters, not of votes: with 3 voters, counts of 2 and 1 give 67
  // and 33. Where several options may be chosen the shares can add up to more than 100. Without
  // voters the share is 0, which avoids a division by zero.
  const optionRow = ({ index, text, count, selected }: PollOption) =>
    html`<label data-share="${voters > 0 ? Math.round((100 * count) / voters) : 0}"><input type="${
      multiple ? "checkbox" : "radio"
    }" name="${name}" value="${index}" autocomplete="off" ${about}${selected && html` checked`}><span dir="auto">${text}<span class="glyph"> — </span><b>${count}</b></span></label>`;
  const card = elementOf(
    html`<section class="chat-card chat-poll-card${closed && html` ended`}" data-guest tabindex="-1" aria-label="Опрос"><h2 id="${name}" dir="auto">${question}</h2><p><span>${
      multiple ? "Можно выбрать несколько" : "Один вариант"
    } ·</span> <span>участников: ${voters}${closed && " ·"}</span>${closed && html` <span>завершён</span>`}</p>${poll.options.map(
      optionRow,
    )}<div class="chat-card-actions"><button type="button" data-save ${about}>Сохранить ответ</button>${
      !closed &&
      poll.options.some(({ selected }) => selected) &&
      html`<button type="button" data-withdraw ${about}>Отозвать ответ</button>`
    }${!closed && canClose && html`<button type="button" data-end ${about}>Завершить опрос</button>`}</div><p role="status"></p></section>`,
  );
  // Hands each share to the styles as a custom property, such as 67%.
  for (const row of card.querySelectorAll("label")) row.style.setProperty("--share", `${row.dataset.share}%`);

  const act = createCardAction<ChatPoll>(card, {
    isCurrent,
    draw: options.draw ?? ((changed) => pollCard(changed, options)),
    isLocked: () => closed,
  });
  // The inputs carry the options' own numbers as text, so they are turned back into numbers. With
  // nothing checked the list is empty, and saving sends the same as withdrawing.
  const chosen = () => [...card.querySelectorAll<HTMLInputElement>("input:checked")].map(({ value }) => Number(value));
  // A button that wasn't drawn is skipped, so the conditions in the markup needn't be repeated
  // here.
  const onPress = (selector: string, press: () => Promise<void>) =>
    card.querySelector(selector)?.addEventListener("click", () => void press());
  onPress("[data-save]", () => act(() => vote(id, chosen())));
  onPress("[data-withdraw]", () => act(() => vote(id, [])));
  onPress("[data-end]", () =>
    act(() => close(id), {
      title: "Завершить опрос?",
      about: question,
      text: "Новые ответы приниматься не будут.",
      yes: "Завершить",
      isHarmful: true,
    }),
  );
  return card;
}
