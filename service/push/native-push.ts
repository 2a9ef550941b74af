/*
 * Keeps at most one phone per session and answers one route that tells its state and one that
 * changes it. A phone subscribes, confirms the registration id it was given if it speaks the
 * binding protocol, and can then ask for a trial push. What links these requests is the row in
 * `phones`: subscribing again gives it a new id, so a confirmation of an older one is refused. The
 * last trial is kept there too, for the pause and for repeated requests.
 */
import { randomBytes, randomUUID } from "node:crypto";
import { appendFileSync } from "node:fs";
import { join } from "node:path";
import type { Hono } from "hono";
import { choiceOf, readBody, textOf } from "../body";
import { pause, Refusal } from "../refusal";
import type { Service } from "../service";
import { type Env, needCurrent } from "../session";

/**
 * Pushes for phones with the Android shell, which has a push service of its own. This service can't reach it, so
 * phones are told that there are no pushes. Tests switch them on, and then the pushes are written to a file.
 */
export const tables = `
  create table if not exists phones (
    session text primary key references sessions (id) on delete cascade,
    token text not null unique,
    registration text not null,
    -- 1 when the phone can receive pushes; with the newer protocol, it first has to confirm the account
    is_ready integer not null,
    has_reminders integer not null,
    probe text not null default '',
    probed_at integer not null default 0
  ) without rowid;`;

const probePauseMs = 60_000;
/**
 * 30 days.
 */
const grantMs = 30 * 86_400_000;

/**
 * A row of `phones` without its token. Flags are the numbers 1 and 0, as SQLite stores them.
 */
interface Phone {
  session: string;
  registration: string;
  is_ready: number;
  has_reminders: number;
  probe: string;
  /**
   * 0 until the first trial, which therefore never has to wait.
   */
  probed_at: number;
}

function readToken(value: unknown): string {
  const token = textOf(value, 4096);
  if (!/^[A-Za-z0-9_:-]{50,}$/.test(token)) throw new Refusal(400, "Неверный адрес уведомлений устройства.");
  return token;
}

export function routes(app: Hono<Env>, service: Service): void {
  const { one, run, atomic, now, settings } = service;
  const protocols = { bindingProtocol: 1, groupReminderProtocol: 1, diagnosticProtocol: 1 };

  // Appends one JSON line per push. The mode counts just when the file is created.
  function writePush(push: { token: string; owner: string; probe: string }): void {
    appendFileSync(join(settings.data, "phones.jsonl"), `${JSON.stringify(push)}\n`, { mode: 0o600 });
  }

  app.get("/api/native-push", (context) => {
    if (!settings.hasNativePush) return context.json({ enabled: false });
    const phone = one<Phone>("select * from phones where session = ?", context.var.session.id);
    return context.json({ enabled: true, ...protocols, subscribed: phone?.is_ready === 1 });
  });

  app.post("/api/native-push", async (context) => {
    const form = await readBody(context);
    const { session, account } = context.var;
    const action = choiceOf(form.action, ["subscribe", "ready", "remove", "probe"]);
    // Read before the actions part ways, so `remove` needs a well-formed token too.
    const token = readToken(form.token);
    // Comes before the check of the setting, so that a phone can still leave when pushes are off.
    // Any session of the account may remove it, another account may not; an unknown token is no
    // error.
    if (action === "remove") {
      run(
        "delete from phones where token = ? and session in (select id from sessions where account = ?)",
        token,
        account,
      );
      return context.json({ ok: true });
    }
    if (!settings.hasNativePush) throw new Refusal(409, "Уведомления устройств на этом сервере отключены.");

    if (action === "subscribe") {
      // The body was awaited after the session had been looked up, so the session is checked again
      // before anything is bound to it.
      needCurrent(service, session);
      const isBound = form.bindingProtocol === 1;
      const hasReminders = form.groupReminderProtocol === 1;
      const registrationId = randomUUID();
      // The token is unique, but the upsert resolves a conflict of `session` alone. A row of
      // another session with this token must go first, or the insert would fail. The upsert leaves
      // `probe` and `probed_at` as they are, so subscribing again doesn't shorten the pause.
      atomic(() => {
        run("delete from phones where token = ? and session <> ?", token, session.id);
        run(
          `insert into phones (session, token, registration, is_ready, has_reminders) values (?, ?, ?, ?, ?)
           on conflict (session) do update set token = excluded.token, registration = excluded.registration,
             is_ready = excluded.is_ready, has_reminders = excluded.has_reminders`,
          session.id,
          token,
          registrationId,
          isBound ? 0 : 1,
          hasReminders ? 1 : 0,
        );
      });
      return context.json({
        ok: true,
        // the shell requires this value, though phones never use it with this service
        refreshGrant: randomBytes(32).toString("hex"),
        refreshExpires: now() + grantMs,
        ...(isBound && { bindingProtocol: 1, ready: false, registrationId }),
        ...(hasReminders && { groupReminderProtocol: 1 }),
        ...(form.diagnosticProtocol === 1 && { diagnosticProtocol: 1 }),
      });
    }

    // Both must match: a session whose phone has since taken another token finds no row.
    const phone = one<Phone>("select * from phones where session = ? and token = ?", session.id, token);
    if (action === "ready") {
      if (!phone || phone.registration !== form.registrationId) {
        throw new Refusal(409, "Регистрация устройства изменилась. Повторите подключение уведомлений.");
      }
      run("update phones set is_ready = 1 where session = ?", session.id);
      const { registration, has_reminders } = phone;
      const reply = { ok: true, ready: true, bindingProtocol: 1, registrationId: registration };
      // A 0 spreads to nothing, so the key is absent without reminders.
      return context.json({ ...reply, ...(has_reminders && { groupReminderProtocol: 1 }) });
    }

    const { probeId } = form;
    if (typeof probeId !== "string" || !/^[a-f0-9]{32}$/.test(probeId)) throw new Refusal(400, "Неверный запрос.");
    if (!phone?.is_ready) throw new Refusal(404, "Это устройство не подключено к уведомлениям.");
    // a repeated request whose first answer was lost
    if (phone.probe !== probeId) {
      // With a trial at 0 s and another id at 20 s, 0 + 60 - 20 leaves 40 s to wait.
      const waitMs = phone.probed_at + probePauseMs - now();
      if (waitMs > 0) throw pause("Повторный тест можно отправить", waitMs);
      // Noted before the push is written, so a repeat of this id can't write it twice.
      run("update phones set probe = ?, probed_at = ? where session = ?", probeId, now(), session.id);
      writePush({ token, owner: account, probe: probeId });
    }
    // Writing the push says nothing about the phone having shown it, so delivery stays
    // unconfirmed.
    return context.json({ probeId, deliveryConfirmed: false, accepted: true, outcome: "accepted", pending: false });
  });
}
