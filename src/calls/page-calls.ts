import type { App } from "../shell/app";
import type { ButtonAction } from "../shell/button-actions";
import { setupCalls } from "./calls";

/** The calls of the app page. Any screen may carry a button that calls somebody. */
export function openSection({ api, state, notice }: App) {
  const engine = setupCalls({
    api,
    state,
    notice,
    getSectionSounds: () => window.quilbaSectionSounds,
    allowIceRestart: true,
  });
  const callWith =
    (mode: "audio" | "video"): ButtonAction =>
    (peer, { dataset }) => {
      // the press is over when the call begins, not when it ends
      void engine.start(peer, dataset.callName || "Собеседник", mode);
    };
  return { actions: { audioCall: callWith("audio"), videoCall: callWith("video") } };
}
