/** What Android does for a call, and what the person does with the phone's own notification of one. */
export interface PhoneCalls {
  /** What it says when it should hold a call behind other apps. Null: nothing. */
  service: "confirmed" | "failed" | null;
  /** The call that it holds. */
  held: { lease: string; isVideo: boolean } | null;
  /** What it says when it should stand for a call. Null: nothing. */
  presence: "confirmed" | "failed" | null;
  /** The calls that it was asked to stand for, in their order. */
  bound: { call: string; owner: string; nonce: string }[];
  /** Where the sound goes. */
  route: "speaker" | "private";
  /** False: whatever is asked, the sound stays where it is. */
  canRoute: boolean;
  /** What it says when a call should get the camera. Null: nothing. */
  camera: "confirmed" | "failed" | null;
  /** How far it is with that. */
  cameraPhase: string;
  /** The calls whose ring was ended. */
  silenced: string[];
  /** The button that was pressed last on the notification, until the page takes it. */
  pressed: { id: string; nonce: string; action: string; mode: string; expires: number } | null;
  press(action: "answer" | "reject", call: { id: string; mode: string }): void;
  /** Says something of the call that it stands for. */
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
