/*
 * Shows the setup dialog for incoming calls and decides when it may open by itself. The flow works
 * out the current state and hands it to `draw`, while a press of the main button goes back to the
 * flow as one step. Returning to the page triggers a new check, which first waits for the step in
 * progress; leaving the page or closing the dialog cancels the flow. `open`, `step` and `offered`
 * are shared by these paths, and `dispose` must be called to remove the listeners.
 */
import { dismiss, openDialog } from "../kit/dialogs";
import { orElse, reportFault } from "../kit/faults";
import { html } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import { partsOf } from "../kit/parts";
import { pause } from "../kit/pause";
import { type CallSetupOptions, createNativeCallSetupFlow, isPermissionStep } from "./native-call-setup-flow";
import type { CallSetupState } from "./native-call-setup-state";

/**
 * Steps without an entry, such as "unknown" or "push-service", get the label "Проверить снова".
 */
const labels: Partial<Record<CallSetupState["step"], string>> = {
  optout: "Включить уведомления",
  notifications: "Разрешить уведомления",
  fullscreen: "Разрешить полный экран",
  channel: "Настроить звук звонков",
  background: "Открыть настройки приложения",
  registration: "Подключить входящие",
  configured: "Закрыть",
};

export interface CallSetupMountOptions extends CallSetupOptions {
  document?: Document;
  events?: EventTarget;
}

/** The dialog "Настройка входящих". It opens by itself once for each account when a permission is missing. */
export function mountNativeCallSetup({
  device,
  document: page = document,
  events = window,
  ...options
}: CallSetupMountOptions) {
  const life = createLifetime();
  // Accounts that have had their automatic offer. It lives as long as this mount, so a new mount
  // may offer again.
  const offered = new Set<string>();
  let open: { dialog: HTMLDialogElement; draw: (state: CallSetupState) => void } | null = null;
  // The step of the latest press. Automatic checks await it before they touch the flow.
  let step: Promise<unknown> = Promise.resolve();
  const flow = createNativeCallSetupFlow({ ...options, device, onState: (state) => open?.draw(state) });

  async function takeStep(): Promise<void> {
    // the phone may be registering itself at the moment: the press takes effect after that
    while (open && options.isBusy()) await pause(100);
    // Looked at again because the user may have closed the dialog during the wait, and then the
    // press must have no effect.
    if (open) await flow.advance();
  }

  function openSettings(): void {
    if (!device.openIncomingCallSettings) throw new Error("an older shell");
    device.openIncomingCallSettings();
  }

  function openSetup(): NonNullable<typeof open> {
    const dialog = openDialog(html`<dialog class="call-setup" aria-label="Настройка входящих">
      <h2>Настройка входящих</h2>
      <p role="status"></p>
      <button class="primary" type="button">Проверяем…</button>
      <button class="text-button" type="button" data-close>Позже</button>
      <button class="text-button" type="button" data-settings hidden>Открыть настройки Android</button>
    </dialog>`);
    const part = partsOf<HTMLButtonElement>(dialog);
    const [next, status, settings] = [part(".primary"), part("[role=status]"), part("[data-settings]")];

    next.onclick = async () => {
      // Nothing is left to do in this state, so the button closes the dialog without asking the
      // flow.
      if (dialog.dataset.step === "configured") return dismiss(dialog);
      next.disabled = true;
      step = takeStep();
      await step;
      next.disabled = false;
    };
    settings.onclick = () => {
      try {
        openSettings();
      } catch (error) {
        reportFault(error);
        status.textContent =
          "Не удалось открыть настройки Android. Откройте сведения о приложении через значок QUILBA Демо.";
      }
    };
    // Hanging the cleanup on the event covers every way of closing, and `canSubscribe` then stops
    // a registration that is still running.
    dialog.addEventListener("close", () => {
      open = null;
      flow.cancel();
    });

    return {
      dialog,
      draw(state) {
        const isDone = state.step === "configured";
        dialog.dataset.step = state.step;
        part("h2").textContent = isDone ? "Разрешения проверены" : "Настройка входящих";
        status.textContent = state.text;
        next.textContent = labels[state.step] ?? "Проверить снова";
        settings.hidden = !isDone;
      },
    };
  }

  async function show(): Promise<void> {
    if (open) return;
    // Set before the refresh is awaited: the flow's states need a dialog to be drawn in, and a
    // second call of `show` meanwhile returns early.
    open = openSetup();
    await flow.refresh();
  }

  async function openIfNeeded(): Promise<void> {
    // a new check would cancel the running step, whose own request may be what has made the page visible
    await step;
    if (page.hidden || life.ended) return;
    // This also redraws a dialog that is already open, through `onState`, so a permission granted
    // in Android's settings shows up on return.
    const state = await flow.refresh();
    if (!state || !isPermissionStep(state)) return;
    const owner = await options.readOwner().catch(orElse(null));
    // another dialog is open, so this one waits for the next return to the page
    if (page.querySelector("dialog[open]:not(.call-setup)")) return;
    if (!owner || offered.has(owner) || life.ended) return;
    // Marked after all the checks above, so an attempt that was blocked by another dialog doesn't
    // use up the account's offer.
    offered.add(owner);
    await show();
  }

  life.listen(events, ["focus", "pageshow", "quilba-notifications-result", "quilba-online"], openIfNeeded);
  life.listen(events, "pagehide", flow.cancel);
  life.listen(page, "visibilitychange", () => (page.hidden ? flow.cancel() : openIfNeeded()));
  void openIfNeeded();

  return {
    show,
    markRegistered: flow.markRegistered,
    // Ending the lifetime also stops a check that is still waiting: it sees `life.ended` and opens
    // nothing.
    dispose(): void {
      flow.close();
      life.end();
      if (open) dismiss(open.dialog);
    },
  };
}
