import { unheard } from "../kit/faults";
import { elementOf, html } from "../kit/html";
import { partsOf } from "../kit/parts";
import { messageOf } from "../kit/records";
import { longestMessage } from "../model/longest-texts";
import type { CallReplyReceipt } from "./call-reply-sender";

export interface CallReplyPanelOptions {
  /** The call screen. */
  root: HTMLElement;
  /** The button that opens the panel. */
  opener: HTMLButtonElement;
  save: (text: string) => Promise<CallReplyReceipt>;
  /** Keeps a text that wasn't sent. */
  keep: (text: string) => unknown;
  /** Declines the call; answers whether it is gone. */
  reject: () => Promise<boolean>;
  isCurrent: () => boolean;
  /** Disables the other buttons that answer or decline the call. */
  setBusy: (isBusy: boolean) => void;
  onQueued?: (receipt: CallReplyReceipt) => unknown;
}

const readyAnswers = ["Перезвоню позже.", "Не могу ответить. Напишу позже.", "Перезвоните, пожалуйста, позже."];

/**
 * Declines a call with a short message. The message is stored first, so only declining can still fail, and only that
 * is tried again. The panel disappears when the call stops ringing; call `leave` then.
 */
export function mountCallReplyPanel(options: CallReplyPanelOptions): { panel: HTMLElement; leave: () => void } {
  const { root, opener, save, keep, reject, isCurrent, setBusy, onQueued } = options;
  const panel = elementOf(html`<section class="call-reply" aria-label="Ответ на входящий звонок" hidden>
    ${readyAnswers.map((text) => html`<button type="button" data-ready-answer>${text}</button>`)}
    <textarea rows="2" maxlength="${longestMessage}" autocomplete="off" aria-label="Сообщение в ответ на звонок"></textarea>
    <p role="status"></p>
    <button class="primary" type="button">Отправить сообщение и отклонить звонок</button>
    <button class="secondary" type="button">Вернуться к звонку</button>
  </section>`);
  const part = partsOf(panel);
  const answers = panel.querySelectorAll<HTMLButtonElement>("[data-ready-answer]");
  const input = part<HTMLTextAreaElement>("textarea");
  const status = part("[role=status]");
  const sender = part<HTMLButtonElement>(".primary");
  const back = part<HTMLButtonElement>(".secondary");
  let isBusy = false;
  let isQueued = false;

  function drawButtons(): void {
    for (const field of [...answers, input]) field.disabled = isBusy || isQueued;
    for (const button of [sender, back, opener]) button.disabled = isBusy;
    if (isQueued && !isBusy) sender.textContent = "Повторить отклонение звонка";
  }

  async function keepText(): Promise<void> {
    const receipt = await save(input.value);
    if (!receipt.queued) throw new Error("Ответ пока не сохранён");
    isQueued = true;
    // the message is also sent when the call has already ended
    void (async () => onQueued?.(receipt))().catch(unheard);
  }

  async function sendAndDecline(): Promise<void> {
    if (isBusy || !isCurrent()) return;
    if (!isQueued && !input.value.trim()) {
      status.textContent = "Введите сообщение или выберите готовый ответ.";
      return input.focus();
    }
    isBusy = true;
    setBusy(true);
    drawButtons();
    try {
      if (!isQueued) await keepText();
      if (!isCurrent()) return;
      status.textContent = "Ответ сохранён в QUILBA. Подтверждаем отклонение звонка…";
      if (!(await reject()) && isCurrent())
        status.textContent = "Ответ сохранён для отправки. Отклонение звонка не подтверждено — повторите действие.";
    } catch (error) {
      if (isCurrent()) status.textContent = messageOf(error, "Не удалось сохранить ответ. Повторите действие.");
    } finally {
      isBusy = false;
      if (isCurrent()) {
        setBusy(false);
        drawButtons();
      } else leave();
    }
  }

  /** Keeps what stands in the field, unless it is being sent. */
  function leave(): void {
    const text = input.value.trim();
    if (isBusy || isQueued) return;
    input.value = "";
    // who takes the call after all needs no ready answer any more
    if (text && !(isCurrent() && readyAnswers.includes(text))) keep(text);
  }

  for (const answer of answers)
    answer.onclick = () => {
      if (!isCurrent()) return;
      input.value = answer.textContent ?? "";
      input.focus();
    };
  sender.onclick = sendAndDecline;
  back.onclick = () => {
    if (isCurrent()) panel.hidden = true;
  };
  opener.onclick = () => {
    if (!isCurrent()) return;
    panel.hidden = false;
    input.focus();
  };
  root.querySelector(".call-screen-content")?.append(panel);
  return { panel, leave };
}
