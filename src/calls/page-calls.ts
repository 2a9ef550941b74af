import type { App } from "../app/app";
import type { ButtonAction } from "../app/button-actions";
import { onDemand } from "../kit/on-demand";
import type { CallMode } from "../model/call-records";
import { isPageOffline, isReachable } from "../offline/connectivity";
import * as offlineStore from "../store/offline-store";
import { createCallReplySender } from "./call-reply-sender";
import { type CallEngineOptions, setupCalls } from "./calls";

const askLineMs = 1200;

/** The parts of a page that calls need. */
export type CallPage = Pick<App, "api" | "notice" | "getOwner" | "queue"> & Pick<CallEngineOptions, "state">;

/** Starts the calls of a page. In the app, any screen can have a call button. */
export const openSection = (page: CallPage) => openPageCalls(page);

export function openPageCalls(
  { api, state, notice, getOwner, queue }: CallPage,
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
  async function call(peer: string, name: string, mode: CallMode): Promise<void> {
    const owner = getOwner();
    const isIdle = () => !window.quilbaCallInProgress?.() && getOwner() === owner;
    // the line may be back before the page knows it
    if (owner && isPageOffline() && isIdle() && !(await isReachable(askLineMs))) {
      const { offerSimCall } = await onDemand(import("./sim-call"));
      return offerSimCall(owner, peer, isIdle);
    }
    // not awaited: the press is done when the call begins, not when it ends
    void engine.start(peer, name, mode);
  }
  const callWith =
    (mode: CallMode): ButtonAction =>
    (peer, { dataset }) =>
      call(peer, dataset.callName || "Собеседник", mode);
  return { call, actions: { audioCall: callWith("audio"), videoCall: callWith("video") } };
}
