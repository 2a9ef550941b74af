/** What Android does for a call, and what the user does with the phone's own notification of a call. */
export interface PhoneCalls {
  /** The answer when it is asked to keep a call alive in the background. Null: no answer. */
  service: "confirmed" | "failed" | null;
  /** The call that is being kept alive. */
  held: { lease: string; isVideo: boolean } | null;
  /** The answer when it is asked to report for a call. Null: no answer. */
  presence: "confirmed" | "failed" | null;
  /** The calls for which it was asked to report, in their order. */
  bound: { call: string; owner: string; nonce: string }[];
  /** Where the sound is played. */
  route: "speaker" | "private";
  /** False: the phone ignores a request to switch the sound. */
  canRoute: boolean;
  /** The answer when a call needs the camera. Null: no answer. */
  camera: "confirmed" | "failed" | null;
  /** The last step of that request. */
  cameraPhase: string;
  /** The calls whose ringing was stopped. */
  silenced: string[];
  /** The last press on the notification, until the page takes it. */
  pressed: { id: string; nonce: string; action: string; mode: string; expires: number } | null;
  press(action: "answer" | "reject", call: { id: string; mode: string }): void;
  /** Sends news about the call for which it reports. */
  tell(phase: "ended" | "lost" | "failed"): void;
}

declare global {
  interface Phone {
    calls: PhoneCalls;
  }
  interface Window {
    phone: Phone;
  }
}

export function calls(): void {
  const answer = (type: string, detail: object) =>
    setTimeout(() => window.dispatchEvent(new CustomEvent(type, { detail })), 50);
  const phone: PhoneCalls = {
    service: "confirmed",
    held: null,
    presence: "confirmed",
    bound: [],
    route: "private",
    canRoute: true,
    camera: "confirmed",
    cameraPhase: "",
    silenced: [],
    pressed: null,
    press(action, { id, mode }) {
      phone.pressed = {
        id,
        mode,
        action,
        nonce: `press-${Math.random()}`.replace(".", ""),
        expires: Date.now() + 60_000,
      };
    },
    tell: (phase) => void answer("quilba-call-presence", { id: phone.bound.at(-1)?.nonce, phase }),
  };
  window.phone = Object.assign(window.phone ?? {}, { calls: phone });

  window.QuilbaDevice = Object.assign(window.QuilbaDevice ?? {}, {
    beginActiveCall(lease, isVideo) {
      if (phone.service === "confirmed") phone.held = { lease, isVideo };
      if (phone.service) answer("quilba-active-call-service", { id: lease, phase: phone.service });
    },
    endActiveCall(lease) {
      if (phone.held?.lease !== lease) return;
      phone.held = null;
      phone.route = "private";
    },
    callPresenceVersion: () => 1,
    bindCallPresence(lease, call, owner, nonce) {
      phone.bound.push({ call, owner, nonce });
      const isHeld = phone.held?.lease === lease;
      if (phone.presence) answer("quilba-call-presence", { id: nonce, phase: isHeld ? phone.presence : "failed" });
    },
    callVideoModeVersion: () => 1,
    setCallVideoMode(lease, id, upgrade, modePhase) {
      if (!phone.camera) return;
      const phase = phone.held?.lease === lease ? phone.camera : "failed";
      if (phase === "confirmed") phone.cameraPhase = modePhase;
      answer("quilba-call-video-mode", { lease, id, upgrade, modePhase, phase });
    },
    setCallSpeaker(lease, id, isLoud) {
      if (phone.canRoute && phone.held?.lease === lease) phone.route = isLoud ? "speaker" : "private";
      answer("quilba-call-route", { id, route: phone.route });
    },
    pendingIncomingCallAction: () => (phone.pressed ? JSON.stringify(phone.pressed) : ""),
    ackIncomingCallAction(nonce) {
      if (phone.pressed?.nonce !== nonce) return false;
      phone.pressed = null;
      return true;
    },
    silenceIncomingCall(call) {
      phone.silenced.push(call);
    },
  } satisfies QuilbaDevice);
}
