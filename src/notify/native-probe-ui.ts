/*
 * Adds a menu button that opens a dialog for testing whether a notification reaches this phone.
 * Every opening builds a new controller and a new lifetime. Clicks, window focus and the page
 * becoming visible all go through `act`, which runs one controller action at a time and redraws
 * from the controller's state. Closing the dialog ends the lifetime, which stops the timer, keeps
 * the last view and disposes the controller. That view seeds the next controller, so a countdown
 * survives reopening.
 */
import { openDialog } from "../kit/dialogs";
import { elementOf, html } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import { partsOf } from "../kit/parts";
import { messageOf } from "../kit/records";
import {
  createNativeProbeController,
  nativeProbeMessage,
  nativeProbeSupported,
  type ProbeOptions,
  type ProbeView,
} from "./native-probe-controller";

export interface ProbeMountOptions extends Omit<ProbeOptions, "device"> {
  /** The menu to which the entry is added. */
  target: Element | null;
  device?: QuilbaDevice;
  document?: Document;
  events?: EventTarget;
  now?: () => number;
}

/** Adds the menu entry "Проверить уведомление на телефоне" with its dialog, if the shell keeps receipts. */
export function mountNativeProbe({
  target,
  device,
  document: page = document,
  events = window,
  now = Date.now,
  ...sources
}: ProbeMountOptions): HTMLElement | null {
  if (!target || !device || !nativeProbeSupported(device)) return null;
  let open: HTMLDialogElement | null = null;
  let lastView: ProbeView | null = null;

  function openProbe(bridge: QuilbaDevice): HTMLDialogElement {
    const life = createLifetime();
    const controller = createNativeProbeController({ ...sources, device: bridge, now, restoreRecord: lastView });
    const dialog = openDialog(html`<dialog class="sheet call-probe" aria-label="Проверка уведомления">
      <h2>Проверка уведомления</h2>
      <p class="hint">Тест проверяет доставку на этот телефон. После уведомления нажмите «Проверить получение». Звонок и звук проверяются отдельно.</p>
      <p role="status"></p>
      <p data-wait></p>
      <button class="primary" type="button">Отправить тестовое уведомление</button>
      <button class="secondary" type="button">Проверить получение</button>
      <button type="button" data-close aria-label="Закрыть">Закрыть</button>
    </dialog>`);
    const part = partsOf<HTMLButtonElement>(dialog);
    const [send, check] = [part(".primary"), part(".secondary")];
    let isActing = false;
    let failure = "";

    function writeText(place: string, text: string): void {
      // writing the same text again would make a screen reader repeat it
      if (part(place).textContent !== text) part(place).textContent = text;
    }

    function drawState(): void {
      const view = controller.state();
      // A missing `expiresAt` counts as 0 and gives no wait. Rounding up keeps the button locked
      // until the time is really over: 400 ms left still shows 1 second.
      const wait = Math.max(0, Math.ceil(((view.expiresAt ?? 0) - now()) / 1000));
      const isBusy = isActing || view.busy;
      writeText("[role=status]", failure || nativeProbeMessage(view));
      writeText("[data-wait]", wait > 0 ? `Повторный тест через ${wait} сек.` : "");
      send.disabled = isBusy || wait > 0;
      check.disabled = isBusy;
    }

    async function act(action: () => Promise<unknown>): Promise<void> {
      // A call during a running action is dropped, not queued, so focus and visibility changing
      // together cause one refresh.
      if (isActing || life.ended) return;
      isActing = true;
      failure = "";
      drawState();
      try {
        await action();
      } catch (error) {
        failure = messageOf(error);
      }
      isActing = false;
      // The dialog may have been closed while the action was awaited.
      if (!life.ended) drawState();
    }

    // The controller's methods are handed over unbound, so they must not rely on `this`.
    const refresh = () => act(controller.refresh);
    send.onclick = () => act(controller.start);
    check.onclick = refresh;
    life.listen(events, "focus", refresh);
    life.listen(page, "visibilitychange", () => {
      if (!page.hidden) void refresh();
    });
    const timer = setInterval(() => {
      if (!page.hidden && !isActing) drawState();
    }, 1000);
    life.own(() => clearInterval(timer));
    // The state is read before `dispose`, so the remembered view doesn't depend on what disposing
    // leaves behind.
    life.own(() => {
      lastView = controller.state();
      controller.dispose();
    });
    dialog.addEventListener("close", life.end);
    void refresh();
    return dialog;
  }

  const entry = elementOf(html`<button type="button" data-icon="check">Проверить уведомление на телефоне</button>`);
  entry.onclick = () => {
    // After closing, the variable still holds the old element, but its `open` is false, so a new
    // dialog is built.
    if (open?.open) open.focus();
    else open = openProbe(device);
  };
  target.append(entry);
  return entry;
}
