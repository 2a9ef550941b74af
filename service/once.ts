import { createHash } from "node:crypto";
import { Refusal } from "./refusal";
import type { Service } from "./service";

export const tables = `
  create table if not exists calls_done (
    account text not null,
    call text not null,
    key text not null,
    hash text not null,
    reply text not null,
    primary key (account, call, key)
  ) without rowid;`;

/** JSON with sorted keys, so that equal content has an equal hash. */
function canonical(value: unknown): string {
  return JSON.stringify(value, (_, part: unknown) =>
    part && typeof part === "object" && !Array.isArray(part)
      ? Object.fromEntries(Object.entries(part).sort(([a], [b]) => (a < b ? -1 : 1)))
      : part,
  );
}

/**
 * Applies a write only once for its key. The same key with the same content returns the first reply, and with other
 * content a 409. Call this before all other checks, because a finished write must stay successful. Refusals aren't
 * stored.
 */
export function once<Reply>(
  service: Service,
  {
    account,
    call,
    key,
    body,
    // a 409 stops the sending queues, so their writes use 403
    conflict = 409,
  }: { account: string; call: string; key: string; body: unknown; conflict?: 403 | 409 },
  apply: () => Reply,
): Reply {
  const hash = createHash("sha256").update(canonical(body)).digest("hex");
  return service.atomic(() => {
    const done = service.one<{ hash: string; reply: string }>(
      "select hash, reply from calls_done where account = ? and call = ? and key = ?",
      account,
      call,
      key,
    );
    if (done?.hash === hash) return JSON.parse(done.reply) as Reply;
    // 409 can also mean another account; the code tells a form that its id is used up
    if (done)
      throw new Refusal(
        conflict,
        "Прежняя версия уже сохранена. Проверьте её: следующая отправка создаст ещё одну запись.",
        { code: "request-taken" },
      );
    const reply = apply();
    service.run(
      "insert into calls_done (account, call, key, hash, reply) values (?, ?, ?, ?, ?)",
      account,
      call,
      key,
      hash,
      JSON.stringify(reply),
    );
    return reply;
  });
}
