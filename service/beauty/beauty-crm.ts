/*
 * Saves and archives the office records of a salon and closes its online bookings. A save goes to
 * `add` when the request names version 0 and to `changeRecord` otherwise. Both pass the payload
 * through `readPayload`, store the result as JSON, let `followVisit` bring time, room and
 * materials in line with an appointment, and end with a line in the change log. A record's version
 * starts at 1 and grows by one with each write here, so a form based on an older version can be
 * told apart. The role is checked in the same callback as the writes.
 */
import type { Hono } from "hono";
import type { visitStatuses } from "../../src/beauty/crm-choices";
import { type CrmPayload, commonKinds, type RecordKind, recordKinds } from "../../src/beauty/crm-records";
import { isRecord } from "../../src/kit/records";
import { sameData } from "../../src/kit/same-data";
import { choiceOf, idOf, readBody, textOf } from "../body";
import { once } from "../once";
import { Refusal } from "../refusal";
import { insertRow, type Service } from "../service";
import type { Env } from "../session";
import { endVisit, requireBegun } from "./beauty-booking";
import { office, type Role, requireRole } from "./beauty-business";
import { roomOf } from "./beauty-rooms";
import { writeOff } from "./beauty-stock";
import { giveTimeBack, takeTime } from "./beauty-times";
import { noteChange } from "./crm-changes";
import { readPayload } from "./crm-payloads";

/** The records of a salon's office: clients, visits, prices and money. */
export const tables = `
  create table if not exists crm_records (
    id text primary key,
    org text not null references beauty_orgs (id) on delete cascade,
    -- empty when it belongs to the whole salon
    branch text not null default '',
    kind text not null,
    version integer not null,
    payload text not null,
    archived integer not null default 0
  );
  create index if not exists crm_records_org on crm_records (org, kind);
  create index if not exists crm_records_start on crm_records (org, kind, payload ->> 'start');`;

/** Only the owner sees the salaries. */
const rolesFor = (kind: RecordKind): readonly Role[] => (kind === "salary" ? ["owner"] : office);

/** These kinds belong to a branch. `commonKinds` belong to the whole salon, and all others to either. */
const local: readonly RecordKind[] = ["appointment", "schedule", "override"];

/**
 * The words for the change log, where a line reads like "Добавлено: клиент «Анна»".
 */
const kindNames: Record<RecordKind, string> = {
  client: "клиент",
  resource: "ресурс",
  schedule: "смена",
  appointment: "визит",
  catalog: "прайс",
  override: "цена объекта",
  promotion: "акция",
  income: "поступление",
  expense: "расход",
  salary: "расчёт зарплаты",
};

/**
 * A row with its payload parsed. `archived` is the number from the column, 0 or 1, and is tested
 * for truth.
 */
interface StoredRecord {
  id: string;
  kind: RecordKind;
  branch: string;
  version: number;
  archived: number;
  payload: CrmPayload;
}

/**
 * The part of an appointment's payload that `followVisit` uses. The cast there checks nothing at
 * run time, so the payload has to come from `readPayload` first.
 */
interface Appointment {
  staff: string;
  service: string;
  start: number;
  end: number;
  status: (typeof visitStatuses)[number][0];
}

export type RecordRow = Omit<StoredRecord, "payload"> & { payload: string };

export function routes(app: Hono<Env>, service: Service): void {
  const { one, run, atomic } = service;

  // The salon is part of the search, so an id from another salon finds nothing. Archived records
  // are found too, and callers must check for them.
  function findRecord(org: string, id: string): StoredRecord | undefined {
    const row = one<RecordRow>("select * from crm_records where id = ? and org = ?", id, org);
    return row && { ...row, payload: JSON.parse(row.payload) };
  }

  /** The name of a record, or of the person it is about. */
  function nameOf({ name, title, client, item, staff }: CrmPayload): string {
    // The order decides whose name is shown: a visit with both a client and a master is named
    // after the client. The id may point to a record or to an account, so the query looks in both
    // tables.
    const id = client ?? item ?? staff;
    const about = one<{ name: string }>(
      `select coalesce(payload ->> 'name', payload ->> 'title') as name from crm_records where id = @id
       union all select name from accounts where id = @id`,
      { id },
    );
    return String(name ?? title ?? about?.name ?? "");
  }

  const note = (
    org: string,
    account: string,
    deed: string,
    { kind, payload }: Pick<StoredRecord, "kind" | "payload">,
  ) => noteChange(service, org, account, `${deed}: ${kindNames[kind]} «${nameOf(payload)}»`);

  /**
   * Updates what depends on a visit: the time, the room and the materials. A client who didn't come frees the time
   * like one who has cancelled.
   */
  function followVisit(org: string, { id, branch, payload }: Pick<StoredRecord, "id" | "branch" | "payload">): void {
    const { staff, service: item, start, end, status } = payload as unknown as Appointment;
    if (status === "cancelled" || status === "no_show") giveTimeBack(service, id);
    else {
      const room = roomOf(service, item, branch);
      // A visit that is done keeps its time as well, because only the two statuses above give it
      // back.
      takeTime(service, { visit: id, master: staff, org, branch, service: item, room, start, end });
    }
    // Materials are written off once for each visit: `requireOpen` refuses any later change to a
    // visit that is done, so it can't get here again.
    if (status !== "done") return;
    requireBegun(service, start);
    writeOff(service, { id, source: "crm", org, branch, service: item });
  }

  function add(account: string, org: string, record: Omit<StoredRecord, "version" | "archived">): void {
    const { id, kind, branch } = record;
    const isThere = branch !== "" && one("select 1 from beauty_branches where id = ? and org = ?", branch, org);
    // A kind in `commonKinds` must come with an empty branch. For the others a named branch must
    // belong to this salon, and an empty one is refused only for the `local` kinds, such as a
    // schedule.
    if (commonKinds.includes(kind) ? branch !== "" : branch ? !isThere : local.includes(kind))
      throw new Refusal(422, "Выберите объект организации и сохраните ещё раз.");
    // The id is the key of the whole table, so this looks across all salons. Without it a taken id
    // would fail in the insert, with no message for the user.
    if (one("select 1 from crm_records where id = ?", id))
      throw new Refusal(409, "Такая запись уже есть. Отправьте форму ещё раз.", { code: "request-taken" });
    const payload = readPayload(service, org, kind, record.payload);
    if (kind === "salary") needOnlySalary(org, id, payload);
    // Starts at 1, because 0 in a request means that the record is new.
    insertRow(service, "crm_records", { id, org, branch, kind, version: 1, payload: JSON.stringify(payload) });
    if (kind === "appointment") followVisit(org, { id, branch, payload });
    note(org, account, "Добавлено", { kind, payload });
  }

  /** Two rules for one person would pay him twice. */
  function needOnlySalary(org: string, id: string, { staff }: CrmPayload): void {
    // The record's own id is left out, or changing an existing rule would clash with itself.
    // Archived rules don't count, so a new one can follow them.
    const other = one(
      `select 1 from crm_records where org = ? and kind = 'salary' and not archived and id <> ? and payload ->> 'staff' = ?`,
      org,
      id,
      staff,
    );
    if (other) throw new Refusal(422, "Для этого сотрудника расчёт уже есть. Измените его.");
  }

  /** Finds the record that somebody wants to change, and checks that it hasn't changed since. */
  function openRecord(org: string, id: string, kind: RecordKind): StoredRecord {
    const record = findRecord(org, id);
    // A wrong kind counts as not found. The role was checked for the kind named in the request, so
    // without this an office worker could open a salary by calling it a client.
    if (record?.kind !== kind) throw new Refusal(404, "Запись не найдена. Обновите страницу.");
    return record;
  }

  // The comparison is strict and `seen` comes straight from the request: the text "3" doesn't
  // match version 3, and neither does a missing version.
  function requireOpen({ version, archived, payload }: StoredRecord, seen: unknown): void {
    if (version !== seen) throw new Refusal(409, "Запись уже изменена в другом окне или другим сотрудником.");
    if (archived) throw new Refusal(422, "Запись уже в архиве.");
    if (payload.status === "done") throw new Refusal(422, "Выполненный визит зафиксирован: изменить его нельзя.");
  }

  // The branch sent with the form isn't passed on, so a change leaves the record in the branch
  // where it was created.
  function changeRecord(
    account: string,
    org: string,
    id: string,
    kind: RecordKind,
    form: Record<string, unknown>,
    seen: unknown,
  ) {
    const record = openRecord(org, id, kind);
    // the first answer may have been lost
    if (!record.archived && sameData(form, record.payload)) return;
    // Must come after the comparison above. If a save took the record from version 3 to 4 and is
    // sent again, it still names 3 and would be refused here, though its data is already stored.
    requireOpen(record, seen);
    const payload = readPayload(service, org, kind, form, record.payload);
    if (kind === "salary") needOnlySalary(org, id, payload);
    run("update crm_records set payload = ?, version = version + 1 where id = ?", JSON.stringify(payload), id);
    if (kind === "appointment") followVisit(org, { ...record, payload });
    note(org, account, "Изменено", { kind, payload });
  }

  app.post("/api/beauty-crm/save", async (context) => {
    const { business, id: key, kind: word, branch: place, version, payload } = await readBody(context);
    const { account } = context.var;
    const [org, id, kind, branch] = [idOf(business), idOf(key), choiceOf(word, recordKinds), textOf(place, 100)];
    if (!isRecord(payload)) throw new Refusal(400, "Неверный запрос.");
    const saveRecord = () => {
      requireRole(service, org, account, rolesFor(kind));
      // Only the number 0 adds a record. A missing version leads to `changeRecord`, which refuses
      // it unless the data is the same.
      if (version === 0) add(account, org, { id, kind, branch, payload });
      else changeRecord(account, org, id, kind, payload, version);
      return { ok: true };
    };
    const body = { org, kind, branch, payload };
    // a change needs no id for that, because it names the version
    return context.json(
      version === 0 ? once(service, { account, call: "crm-record", key: id, body }, saveRecord) : atomic(saveRecord),
    );
  });

  app.post("/api/beauty-crm/archive", async (context) => {
    const form = await readBody(context);
    const { account } = context.var;
    const [org, id, kind] = [idOf(form.business), idOf(form.id), choiceOf(form.kind, recordKinds)];
    atomic(() => {
      requireRole(service, org, account, rolesFor(kind));
      const record = openRecord(org, id, kind);
      // Archiving twice succeeds without a second line in the log. It has to precede
      // `requireOpen`, which would refuse both the old version and the archived record.
      if (record.archived) return;
      requireOpen(record, form.version);
      run("update crm_records set archived = 1, version = version + 1 where id = ?", id);
      // A visit that is done doesn't get this far, so its time stays taken.
      if (kind === "appointment") giveTimeBack(service, id);
      note(org, account, "В архиве", record);
    });
    return context.json({ ok: true });
  });

  app.post("/api/beauty-crm/online-action", async (context) => {
    const form = await readBody(context);
    const { account } = context.var;
    const [org, id] = [idOf(form.business), idOf(form.id)];
    const end = choiceOf(form.action, ["complete", "cancel"]) === "complete" ? "completed" : "cancelled";
    atomic(() => {
      requireRole(service, org, account, office);
      // `endVisit` isn't told the salon, so this query is what ties the visit to it. It also
      // brings the title for the log.
      const visit = one<{ title: string }>(
        `select title from beauty_visits join beauty_services on beauty_services.id = service
         where beauty_visits.id = ? and beauty_visits.org = ?`,
        id,
        org,
      );
      if (!visit) throw new Refusal(404, "Запись не найдена. Обновите страницу.");
      const deed = end === "completed" ? "Завершено" : "Отменено";
      // The log gets a line only if `endVisit` reports a result, while the answer is the same
      // either way.
      if (endVisit(service, id, end)) noteChange(service, org, account, `${deed}: онлайн-запись «${visit.title}»`);
    });
    return context.json({ ok: true });
  });
}
