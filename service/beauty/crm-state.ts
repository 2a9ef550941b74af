/*
 * Gathers in one reply what a salon's office shows for a month: records, staff, online visits, the
 * times when masters are busy elsewhere, and the log of changes. The handler settles the role and
 * the month first, and the queries by time then share one span that includes its beginning but not
 * its end. The staff list is read before the reply is built because the search for busy times
 * needs its account ids. Salary records and the log reach only an owner.
 */
import type { Hono } from "hono";
import { type RecordKind, recordKinds } from "../../src/beauty/crm-records";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";
import { office, requireRole } from "./beauty-business";
import type { RecordRow } from "./beauty-crm";
import { isMastersOwn } from "./beauty-times";

/** What a salon's office reads for one month. */

/** In UTC, so that the month is the same for everybody in the salon. */
function readMonth(month = ""): { from: number; to: number } {
  // A malformed text may give NaN or too few parts here; neither number is used until the pattern
  // below has passed.
  const [year, number] = month.split("-").map(Number) as [number, number];
  if (!/^\d{4}-(0[1-9]|1[0-2])$/.test(month)) throw new Refusal(400, "Выберите месяц.");
  // Months count from 0 here, so the unreduced number means the next month: "2026-12" gives 1
  // December 2026 up to 1 January 2027, with no special case for the end of a year.
  return { from: Date.UTC(year, number - 1), to: Date.UTC(year, number) };
}

/**
 * The query below picks these kinds by their date. A kind that is not listed here is read whatever
 * the month, so one added here also needs a date condition of its own there, or it drops out of
 * the reply.
 */
const dated: readonly RecordKind[] = ["appointment", "schedule", "income", "expense"];
const undated = recordKinds.filter((kind) => !dated.includes(kind)).map((kind) => `'${kind}'`);

/**
 * Records of the month and those without a date, the newest price first. Records that are only mentioned by others
 * come last.
 */
const recordsOfMonth = `
  with found as materialized (
    select rowid as place, * from crm_records
      where org = @org and kind in ('appointment', 'schedule') and payload ->> 'start' >= @from and payload ->> 'start' < @to
    union all select rowid, * from crm_records
      where org = @org and kind in ('income', 'expense') and substr(payload ->> 'date', 1, 7) = @month
    union all select rowid, * from crm_records
      where org = @org and kind in (${undated})),
  shown as materialized (
    select * from found where not archived and (@branch = '' or branch in ('', @branch)) and (@isOwner or kind <> 'salary')),
  mentioned as (
    select payload ->> 'client' as id from shown union select payload ->> 'service' from shown
    union select payload ->> 'item' from shown
    union select client from crm_wallets where org = @org union select client from crm_documents where org = @org)
  select * from (
    select * from shown union all select * from found where archived and id in (select id from mentioned))
  order by archived, iif(kind = 'override', -place, place)`;

export function routes(app: Hono<Env>, service: Service): void {
  const { all } = service;

  app.get("/api/beauty-crm/state", (context) => {
    const { business: org = "", branch = "", month } = context.req.query();
    const role = requireRole(service, org, context.var.account, office);
    // SQLite has no booleans, so the flag goes in as 1 or 0. The text of the month stays beside
    // its limits because income and expenses are matched by the first seven characters of their
    // date.
    const wanted = { org, branch, month, ...readMonth(month), isOwner: Number(role === "owner") };
    const staff = all<{ peer: string; name: string }>(
      `select account as peer, name from beauty_members join accounts on accounts.id = account
       where org = ? and status = 'accepted' order by name, account`,
      org,
    );
    // A visit is listed by its start, a busy time by overlap: one from 23:30 on 31 March to 00:30
    // on 1 April is a visit of March only, yet as a busy time it counts in both months.
    return context.json({
      org: { role },
      records: all<RecordRow>(recordsOfMonth, wanted).map(({ id, kind, branch, version, payload, archived }) => ({
        id,
        kind,
        branch,
        version,
        payload: JSON.parse(payload),
        ...(archived && { archived: true }),
      })),
      staff,
      onlineVisits: all(
        `select beauty_visits.id, beauty_visits.branch, start, "end", beauty_visits.price, status, title,
           clients.name as clientName, masters.name as staffName, master as staff
         from beauty_visits join beauty_services on beauty_services.id = service
           join accounts clients on clients.id = client join accounts masters on masters.id = master
         where beauty_visits.org = @org and (@branch = '' or beauty_visits.branch = @branch) and start >= @from and start < @to
         order by start, beauty_visits.id`,
        wanted,
      ),
      // for a reader who sees only one branch, the other branches count as elsewhere
      busyElsewhere: all(
        `select master as staff, start, "end" from beauty_times
         where (master in (select value from json_each(@staff)) or master = (select owner from beauty_orgs where id = @org))
           and ${isMastersOwn("beauty_times")} and "end" > @from and start < @to and (org is not @org or (@branch <> '' and branch <> @branch))
         order by start, visit`,
        { ...wanted, staff: JSON.stringify(staff.map(({ peer }) => peer)) },
      ),
      audit:
        role === "owner"
          ? all("select created, action, actor from crm_changes where org = ? order by rowid desc limit 200", org)
          : [],
    });
  });
}
