/*
 * Keeps at most one invitation to video for each call and moves it from pending through answered
 * to committed, or to one of its ends. `stepVideo` makes the changes and `upgradeOf` shows the
 * result to both devices; the two read the row through `findUpgrade`, so they agree on when it has
 * expired. The mode of the call itself changes only with the second commit and with the fallback
 * after it.
 */
import type { CallVideoUpgrade } from "../../src/model/call-records";
import { videoQuestionMs } from "../../src/model/call-times";
import { idOf } from "../body";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Session } from "../session";
import { type Call, callOver, described, isInCall, otherOf, sdpOf } from "./call-store";

/**
 * Adds video to an audio call: one side asks, the other agrees, and when both devices are ready it becomes a video
 * call. The sound continues in any case.
 */
export const tables = `
  -- the last invitation to video in a call
  create table if not exists call_upgrades (
    call text primary key references calls (id) on delete cascade,
    id text not null,
    asker text not null,
    status text not null default 'pending',
    offer text not null,
    answer text,
    -- the account whose device was ready first
    ready text,
    expires integer not null
  ) without rowid;`;

export const videoActions = [
  "video_offer",
  "video_answer",
  "video_commit",
  "video_reject",
  "video_abort",
  "video_fallback",
] as const;

interface Upgrade {
  id: string;
  asker: string;
  status: CallVideoUpgrade["status"];
  offer: string;
  answer: string | null;
  ready: string | null;
  expires: number;
}

/**
 * Expiry is never written but worked out at each read. A pending or answered row with `expires`
 * 130000 reads as it is at 129999 and as expired at 130000; other states are kept.
 */
const findUpgrade = ({ one, now }: Service, call: Call): Upgrade | undefined =>
  one<Upgrade>(
    `select id, asker, offer, answer, ready, expires,
       case when status in ('pending', 'answered') and expires <= ? then 'expired' else status end as status
     from call_upgrades where call = ?`,
    now(),
    call.id,
  );

/** The invitation as both sides see it. */
export function upgradeOf(service: Service, call: Call): CallVideoUpgrade | undefined {
  const upgrade = findUpgrade(service, call);
  if (!upgrade) return undefined;
  const { id, status, asker, offer, answer, expires } = upgrade;
  return {
    id,
    status,
    from: asker,
    expires,
    offer: described("offer", offer),
    ...(answer !== null && { answer: described("answer", answer) }),
  };
}

/**
 * Does one step. One that was already done or comes too late changes nothing, and the reply shows the device the
 * current state.
 */
export function stepVideo(
  service: Service,
  call: Call,
  action: (typeof videoActions)[number],
  form: Record<string, unknown>,
  session: Session,
): void {
  const { run, now } = service;
  const { account } = session;
  if (call.status !== "active") throw callOver();
  if (!isInCall(call, session)) throw new Refusal(403, "Разговор идёт на другом устройстве.");
  const id = idOf(form.upgrade);
  const upgrade = findUpgrade(service, call);
  const isOpen = upgrade?.status === "pending" || upgrade?.status === "answered";

  // Writes status and mode together. Without a second argument the call keeps the mode it had when
  // it was loaded.
  function set(status: Upgrade["status"], mode = call.mode): void {
    run("update call_upgrades set status = ? where call = ?", status, call.id);
    run("update calls set mode = ? where id = ?", mode, call.id);
  }

  if (action === "video_offer") {
    const offer = sdpOf(form.offer, "offer");
    // The same offer under the same id is a repeat, even if the invitation has moved on since. The
    // same id with another offer or asker is refused below.
    if (upgrade?.id === id && upgrade.asker === account && upgrade.offer === offer) return;
    if (isOpen || upgrade?.id === id) throw new Refusal(409, "Собеседник уже предлагает видео.");
    if (call.mode === "video") throw new Refusal(409, "Видео уже включено.");
    // `call` is the primary key, so this replaces the earlier invitation. Status, answer and
    // `ready` aren't named and start from their defaults, so no old readiness carries over.
    run(
      "insert or replace into call_upgrades (call, id, asker, offer, expires) values (?, ?, ?, ?, ?)",
      call.id,
      id,
      account,
      offer,
      now() + videoQuestionMs,
    );
    return;
  }

  const isEnd = action === "video_reject" || action === "video_abort" || action === "video_fallback";
  // Ending an earlier invitation needs no work, but an answer or a commit for it must not reach
  // the one that replaced it.
  if (upgrade?.id !== id) {
    if (isEnd) return;
    throw new Refusal(409, "Запрос видео больше не действует.");
  }
  const isAsked = upgrade.asker === otherOf(call, account);
  switch (action) {
    case "video_answer": {
      const answer = sdpOf(form.answer, "answer");
      if (!isAsked) throw new Refusal(403, "На запрос видео отвечает собеседник.");
      // The same answer again gets past this check and returns at the next one, as the status is
      // no longer pending.
      if (upgrade.answer !== null && upgrade.answer !== answer) throw new Refusal(409, "На запрос видео уже ответили.");
      if (upgrade.status !== "pending") return;
      run("update call_upgrades set status = 'answered', answer = ? where call = ?", answer, call.id);
      return;
    }
    case "video_commit":
      if (upgrade.status !== "answered") return;
      // If Boris commits first, `ready` holds his account. His repeat writes the same value again;
      // Anna's commit finds the other side ready and switches the call to video.
      if (upgrade.ready === otherOf(call, account)) set("committed", "video");
      else run("update call_upgrades set ready = ? where call = ?", account, call.id);
      return;
    case "video_reject":
      // Taken back by the asker, the question counts as cancelled. Once it is answered, only an
      // abort or a fallback ends it.
      if (upgrade.status === "pending") set(isAsked ? "rejected" : "cancelled");
      return;
    case "video_abort":
    case "video_fallback":
      // a device that gives up after the switch shows no video, so the call returns to audio for both
      if (upgrade.status === "committed") set("audio_fallback", "audio");
      else if (isOpen) set(action === "video_abort" ? "aborted" : "audio_fallback");
  }
}
