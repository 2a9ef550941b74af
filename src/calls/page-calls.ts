import { onDemand } from "../kit/on-demand";
import { isPageOffline } from "../offline/connectivity";
import type { App } from "../shell/app";
import type { ButtonAction } from "../shell/button-actions";
import * as offlineStore from "../store/offline-store";
import { createCallReplySender } from "./call-reply-sender";
import { type CallEngineOptions, setupCalls } from "./calls";

/** The calls of the app page. Any screen may carry a button that calls somebody. */
export const openSection = (app: App) => openPageCalls(app);

export function openPageCalls(
  { api, state, notice, getOwner, queue }: App,
  joinPhone?: CallEngineOptions["joinPhone"],
) {
  const engine = setupCalls({
    api,
    state,
    notice,
    getSectionSounds: () => window.quilbaSectionSounds,
    allowIceRestart: true,
    createReplySender: (incoming) => createCallReplySender({ ...incoming, api, queue, store: offlineStore }),
    onReplyQueued: queue.sendNow,
    joinPhone,
  });
  const callWith =
    (mode: "audio" | "video"): ButtonAction =>
    async (peer, { dataset }) => {
      const owner = getOwner();
      const isIdle = () => !window.quilbaCallInProgress?.() && getOwner() === owner;
      if (owner && isPageOffline() && isIdle()) {
        const { offerSimCall } = await onDemand(import("./sim-call"));
        return offerSimCall(owner, peer, isIdle);
      }
      // the press is over when the call begins, not when it ends
      void engine.start(peer, dataset.callName || "Собеседник", mode);
    };
  return { actions: { audioCall: callWith("audio"), videoCall: callWith("video") } };
}
