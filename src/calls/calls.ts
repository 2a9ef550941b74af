/*
 * Builds the call engine of a page and connects its parts through one `core` object. `current`
 * holds the one job there may be: `hold` sets it and `finish` clears it, and `active` tells the
 * other parts whether their job still counts. Outgoing calls begin at `start`, while `poll` is
 * given the incoming ones to work with. The order of construction matters, since `core` copies
 * `extras` and the parts are built from that copy.
 */
import type { Api, State } from "../app/app";
import { announce } from "../kit/announce";
import { askBeforeLeaving } from "../kit/ask-before-leaving";
import { withDeadline } from "../kit/deadline";
import { createLifetime } from "../kit/lifetime";
import { isRecord } from "../kit/records";
import { failureText } from "../kit/request-json";
import { mediaPermissionMessage } from "../media/media-access";
import { pauseVoice } from "../media/voice";
import type { CallConfig, CallMode } from "../model/call-records";
import { installQuilbaSounds } from "../sounds/quilba-sounds-bootstrap";
import type { SectionSoundManager } from "../sounds/section-sounds";
import type { CallCore } from "./call-core";
import { createCallEnds } from "./call-ends";
import { type CallExtras, type CallJob, isOnlyRinging } from "./call-job";
import { clearCallPreview } from "./call-local-preview";
import { createCallPeers } from "./call-peers";
import { createCallPermissionHelp } from "./call-permission-help";
import { createCallPoll } from "./call-poll";
import { createRecoveryFor } from "./call-recovery";
import { createCallRing } from "./call-ring";
import { createCallScreen } from "./call-screen";
import { createCallSettingsRequest } from "./call-settings-request";
import { releaseCallResources } from "./call-teardown";
import { createCallVideo } from "./call-video";
import { createIncomingCall } from "./incoming-call";
import { createOutgoingCall } from "./outgoing-call";

export interface CallEngineOptions extends Pick<CallExtras, "createReplySender" | "onReplyQueued"> {
  api: Api;
  state: Pick<State, "me" | "route" | "chat" | "chats">;
  notice: (text: string) => void;
  getSectionSounds?: () => SectionSoundManager | undefined;
  /** Allows a lost connection to be repaired. */
  allowIceRestart?: boolean;
  /** Adds what the Android shell does for calls. */
  joinPhone?: (engine: CallEngineCore) => CallExtras;
}

export type CallEngineCore = Pick<CallCore, "api" | "getOwner" | "getJob" | "active" | "finish" | "notice">;

/** The platform's error names for a microphone or a camera that doesn't open. */
const captureFailures = new Set([
  "NotAllowedError",
  "PermissionDeniedError",
  "NotReadableError",
  "AbortError",
  "NotFoundError",
  "DevicesNotFoundError",
  "OverconstrainedError",
  "ConstraintNotSatisfiedError",
]);

/** Manages the calls of a page, at most one at a time, from the first ring until the microphone is released. */
export function setupCalls({
  api,
  state,
  notice,
  getSectionSounds,
  allowIceRestart = false,
  joinPhone,
  createReplySender,
  onReplyQueued,
}: CallEngineOptions) {
  const getOwner = () => state.me?.id ?? null;
  const ring = createCallRing({ getOwner, getSectionSounds, device: installQuilbaSounds() });
  const request = createCallSettingsRequest({ api, getOwner });
  const ends = createCallEnds({
    api,
    onHeard(id) {
      // For the current call `finish(false)` closes everything, sends nothing and announces the
      // end itself. With any other id there is nothing to close, so only the lists are told.
      if (current?.id === id) void finish(false);
      else announceOver();
    },
  });
  let current: CallJob | null = null;
  // Replaced by `hold`. Until then it does nothing, so `finish` can call it without asking whether
  // a call was held.
  let letGo = () => {};
  let known: { config: CallConfig; owner: string; readAt: number } | null = null;

  const getJob = () => current;
  // The owner is compared as well: after a change of account the job is no longer active, even
  // while `current` still points to it.
  const active = (job: CallJob) => current === job && getOwner() === job.owner;
  // `joinPhone` runs before `screen` exists, so it may keep `finish` for later but must not call
  // it straight away. `recoveryFor` stands last and overrides one that `joinPhone` returns, even
  // with undefined when restarts aren't allowed.
  const extras: CallExtras = {
    createReplySender,
    onReplyQueued,
    ...joinPhone?.({ api, getOwner, getJob, active, finish, notice }),
    recoveryFor: allowIceRestart ? createRecoveryFor({ api, active }) : undefined,
  };

  async function settings(owner: string): Promise<CallConfig> {
    const config = await request(owner);
    // Remembered before the check, so that calls known to be off are refused by `start` without
    // another request.
    known = { config, owner, readAt: performance.now() };
    if (!config.enabled) throw new Error("Звонки пока недоступны");
    return config;
  }

  async function readSignal(owner: string, activeCall?: string): Promise<unknown> {
    const path = activeCall !== undefined ? `calls?active=${encodeURIComponent(activeCall)}` : "calls";
    return withDeadline(
      10_000,
      () => api(path, undefined, owner),
      () => new Error("Сервер связи не ответил"),
    );
  }

  /** Tells the lists of recent calls to read again. */
  const announceOver = () => announce(window, "quilba-call-over");

  // Ends the current call, if there is one, and can be called when there is none. `send` decides
  // whether the end is reported to the service or only announced on this page.
  async function finish(send = true): Promise<void> {
    ring.stop();
    const job = current;
    if (job && !job.outgoing && job.id) extras.silenceNativeIncoming?.(job);
    // Cleared before anything is released, so that callbacks set off by the release find `active`
    // false and don't touch the job again.
    current = null;
    job?.keepReply?.();
    letGo();
    releaseCallResources({
      job,
      endLease: extras.lease?.end,
      clearPreview: clearCallPreview,
      remoteElement: screen.remoteElement(),
    });
    screen.close();
    // A job without an id has nothing to report, so it is closed here without a message or an
    // announcement.
    if (!job?.id) return;
    const { id, owner, declined, replying } = job;
    const action = declined || replying ? "reject" : "end";
    // not awaited: without a line it takes a while, and meanwhile others may call
    if (send) void ends.tell({ id, owner, action, ringing: isOnlyRinging(job) || undefined });
    else announceOver();
  }

  function hold(job: CallJob): void {
    announce(window, "quilba-call-starting");
    void pauseVoice();
    // Other players are paused so that they don't sound into the call. Those inside the call
    // screen are left alone, because they belong to the call.
    for (const player of document.querySelectorAll<HTMLMediaElement>("audio, video"))
      if (!screen.dialog.contains(player)) player.pause();
    current = job;
    letGo = ends.hold(job.owner);
  }

  const showHelp = createCallPermissionHelp({ isCurrent: active, notice });

  async function explain(job: CallJob, error: unknown): Promise<void> {
    // The name decides whether this was about the microphone or camera. A capture error that isn't
    // a DOMException keeps its own text, but still leads to the clean-up and the help below.
    const isCapture = isRecord(error) && captureFailures.has(String(error.name));
    const kind = job.mode === "video" ? "камере и микрофону" : "микрофону";
    // the platform's messages are in English, so they are replaced
    notice(error instanceof DOMException && isCapture ? mediaPermissionMessage(kind, error) : failureText(error));
    if (!isCapture) return;
    // One device may have opened before the other failed; its tracks are stopped so that it isn't
    // held while the help is shown.
    for (const track of job.stream?.getTracks() ?? []) track.stop();
    await showHelp(kind, error, job);
  }

  const screen = createCallScreen({ getJob, active, finish, notice, stopRing: ring.stop, extras });
  const context = { api, getOwner, notice, active, phase: screen.phase, finish, settings };
  // Must come before `core` is put together: the spread there copies `extras`, and video functions
  // added later would be missing from it.
  Object.assign(extras, createCallVideo({ ...context, ring, screen, lease: extras.lease }));
  const peers = createCallPeers({ ...context, screen, lease: extras.lease, allowIceRestart });
  const core: CallCore = { ...context, ...extras, getJob, hold, ends, readSignal, explain, ring, screen, peers };
  const call = createOutgoingCall(core);
  const incoming = createIncomingCall(core);
  const poll = createCallPoll({ core, calls: incoming, getSettings: () => known });

  window.quilbaCallInProgress = () => current !== null;
  // leaving the page would end the conversation, even one whose screen is put aside
  askBeforeLeaving(createLifetime(), () => current?.answer === true);
  window.addEventListener("pagehide", () => {
    poll.stop();
    // Reads `current` before `finish` clears it. A conversation gives true and is reported; a call
    // that is only ringing gives false. No call also gives true, but then `finish` has no id to
    // report.
    void ends.tellNow();
    // an incoming call keeps ringing on the user's other devices, and here again when the page comes back
    void finish(!current || !isOnlyRinging(current));
  });
  window.addEventListener("pageshow", poll.start);
  document.addEventListener("visibilitychange", () => {
    if (!document.hidden) void poll.poll();
  });
  poll.start();

  return {
    async start(peer: string, name: string, mode: CallMode = "audio"): Promise<void> {
      // calls are known to be off, so no call screen opens
      if (!current && known?.owner === getOwner() && !known.config.enabled) return notice("Звонки пока недоступны");
      const { route, chat, chats } = state;
      // The open chat is passed on only if it is the direct chat with this very person. A group or
      // somebody else's chat yields undefined.
      const isOpen =
        route === "chats" && chats.some((row) => row.id === chat && row.scope === "chat" && row.peer === peer);
      await call({ peer, name, mode, notificationChat: (isOpen && chat) || undefined });
    },
  };
}

export type CallEngine = ReturnType<typeof setupCalls>;
