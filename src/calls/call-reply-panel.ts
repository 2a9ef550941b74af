import { unheard } from "../kit/faults";
import { elementOf, html } from "../kit/html";
import { messageOf } from "../kit/records";
import type { CallReplyReceipt } from "./call-reply-sender";

export interface CallReplyPanelOptions {
  /** The screen of the call. */
  root: HTMLElement;
  /** Shows the panel. */
  opener: HTMLButtonElement;
  save: (text: string) => Promise<CallReplyReceipt>;
  /** Answers whether the call is gone. */
  reject: () => Promise<boolean>;
  isCurrent: () => boolean;
  /** Meanwhile nobody answers or declines the call in another way. */
  setBusy: (isBusy: boolean) => void;
  onQueued?: (receipt: CallReplyReceipt) => unknown;
}

const readyAnswers = ["Перезвоню позже.", "Не могу ответить. Напишу позже.", "Перезвоните, пожалуйста, позже."];

/**
 * Declines a call with a few words. They are kept first: from then on only the call itself can still fail to be declined,
 * and only that is tried again. The panel goes with the screen of the call that rings.
 */
export function mountCallReplyPanel(options: CallReplyPanelOptions): { panel: HTMLElement } {
  const { root, opener, save, reject, isCurrent, setBusy, onQueued } = options;
  const panel = elementOf(html`<section class="call-reply" aria-label="Ответ на входящий звонок" hidden>
    ${readyAnswers.map((text) => html`<button type="button" data-ready-answer>${text}</button>`)}
    <textarea rows="2" maxlength="4000" autocomplete="off" aria-label="Сообщение в ответ на звонок"></textarea>
    <p role="status"></p>
    <button class="primary" type="button">Отправить сообщение и отклонить звонок</button>
    <button class="secondary" type="button">Вернуться к звонку</button>
  </section>`);
  const part = <Kind extends HTMLElement>(selector: string) => panel.querySelector(selector) as Kind;
  const answers = panel.querySelectorAll<HTMLButtonElement>("[data-ready-answer]");
  const input = part<HTMLTextAreaElement>("textarea");
  const status = part("[role=status]");
  const sender = part<HTMLButtonElement>(".primary");
  const back = part<HTMLButtonElement>(".secondary");
  let isBusy = false;
  let isQueued = false;

  function draw(): void {
    for (const field of [...answers, input]) field.disabled = isBusy || isQueued;
    for (const button of [sender, back, opener]) button.disabled = isBusy;
    if (isQueued && !isBusy) sender.textContent = "Повторить отклонение звонка";
  }

  async function keepText(): Promise<void> {
    const receipt = await save(input.value);
    if (!receipt.queued) throw new Error("Ответ пока не сохранён");
    isQueued = true;
    // it goes out also when the call has ended meanwhile
    void (async () => onQueued?.(receipt))().catch(unheard);
  }

  async function send(): Promise<void> {
    if (isBusy || !isCurrent()) return;
    if (!isQueued && !input.value.trim()) {
      status.textContent = "Введите сообщение или выберите готовый ответ.";
      return input.focus();
    }
    isBusy = true;
    setBusy(true);
    draw();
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
        draw();
      }
    }
  }

  for (const answer of answers)
    answer.onclick = () => {
      if (!isCurrent()) return;
      input.value = answer.textContent ?? "";
      input.focus();
    };
  sender.onclick = send;
  back.onclick = () => {
    if (isCurrent()) panel.hidden = true;
  };
  opener.onclick = () => {
    if (!isCurrent()) return;
    panel.hidden = false;
    input.focus();
  };
  root.querySelector(".call-screen-content")?.append(panel);
  return { panel };
}
