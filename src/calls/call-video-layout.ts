import { elementOf, html } from "../kit/html";
import type { CallMode } from "../model/call-records";

export interface CallVideoLayoutOptions {
  dialog: HTMLDialogElement;
  /** The call of this page; `active` means that its account is still signed in. */
  readState: () => { active: boolean; mode?: CallMode; id?: string };
}

type Side = "remote" | "local";

/**
 * Shows one picture of a video call large and the other small, with a button that swaps them. It only sets
 * attributes for the style sheet and never touches the media.
 */
export function installCallVideoLayout({ dialog, readState }: CallVideoLayoutOptions) {
  const swap = elementOf(
    html`<button type="button" data-video-swap title="Поменять большое и маленькое видео местами">Поменять</button>`,
  );
  let preferred: Side = "remote";
  let main: Side = "remote";
  let shownCall: string | undefined;

  const video = (side: Side) =>
    dialog.querySelector<HTMLVideoElement>(side === "remote" ? "[data-remote]" : "[data-local-preview]");
  const isVisible = (side: Side) => video(side)?.hidden === false;

  function clear(): void {
    swap.remove();
    preferred = "remote";
    shownCall = undefined;
    delete dialog.dataset.videoLayout;
    delete dialog.dataset.videoMain;
    for (const element of [video("remote"), video("local")]) delete element?.dataset.callVideoRole;
    video("remote")?.removeAttribute("aria-label");
  }

  function refresh(): void {
    const { active, mode, id } = readState();
    const [remote, local] = [video("remote"), video("local")];
    if (!active || mode !== "video" || !id || dialog.dataset.callStage !== "active" || !remote || !local) {
      if (shownCall) clear();
      return;
    }
    if (id !== shownCall) preferred = "remote";
    shownCall = id;
    main = isVisible("remote") && !(preferred === "local" && isVisible("local")) ? "remote" : "local";
    remote.ariaLabel = "Видео собеседника";
    remote.dataset.callVideoRole = main === "remote" ? "main" : "pip";
    local.dataset.callVideoRole = main === "local" ? "main" : "pip";
    dialog.dataset.videoLayout = "1";
    dialog.dataset.videoMain = main;
    swap.ariaLabel = main === "remote" ? "Поменять: показать себя крупно" : "Поменять: показать собеседника крупно";
    const isAlone = !isVisible("remote") || !isVisible("local");
    // the observer below reacts to every write, so only write a change
    if (swap.hidden !== isAlone) swap.hidden = isAlone;
    if (!swap.isConnected) dialog.append(swap);
  }

  swap.onclick = () => {
    if (readState().id === shownCall && !swap.hidden) preferred = main === "remote" ? "local" : "remote";
    refresh();
  };

  const observer = new MutationObserver(refresh);
  const watched = { childList: true, subtree: true, attributes: true, attributeFilter: ["hidden", "data-call-stage"] };
  observer.observe(dialog, watched);
  dialog.addEventListener("close", refresh);
  refresh();

  return {
    refresh,
    dispose(): void {
      observer.disconnect();
      dialog.removeEventListener("close", refresh);
      clear();
    },
  };
}
