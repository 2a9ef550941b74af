/*
 * Decides which listings the hotline shows by storing a slot and a start for each, and working out
 * the end from the duration in the policy. The route returns the placements that haven't ended and
 * whose listing is on offer to the reader; choosing the one for a given moment is left to whoever
 * uses the list. `placeSamples` fills the table and `hourly` removes what is over.
 */
import type { Hono } from "hono";
import { type HotlinePlacement, hotlinePolicy } from "../../src/market/hotline-policy";
import type { Service } from "../service";
import type { Env } from "../session";
import { isOffered } from "./listings";

/** The hotline of the market: who has a place there, and when. */

export const tables = `
  create table if not exists hotline_placements (
    listing text not null references listings (id) on delete cascade,
    slot integer not null,
    -- the place is taken for a day from then on
    starts_at integer not null,
    primary key (slot, starts_at)
  ) without rowid;`;

/**
 * The end isn't stored, so a changed duration also applies to placements that already exist.
 */
const endsAt = `starts_at + ${hotlinePolicy.durationMs}`;

export function routes(app: Hono<Env>, { all, now }: Service): void {
  app.get("/api/listings/hotline", (context) => {
    // Both conditions are checked with each read, so a placement vanishes when its time is over,
    // without waiting for `hourly`. `account` is bound for the condition that `isOffered` adds.
    const rows = all<Pick<HotlinePlacement, "listingId" | "slot" | "startsAt" | "endsAt" | "title" | "city">>(
      `select listing as listingId, slot, starts_at as startsAt, ${endsAt} as endsAt, title, city
       from hotline_placements join listings on listings.id = listing
       where ${endsAt} > @now and ${isOffered("listings")} order by slot, starts_at`,
      { account: context.var.account, now: now() },
    );
    // The table has no such columns: each placement that is returned gets the same two values.
    return context.json(rows.map((row) => ({ ...row, status: "active", paymentStatus: "paid" })));
  });
}

export function hourly({ run, now }: Service): void {
  run(`delete from hotline_placements where ${endsAt} <= ?`, now());
}

/**
 * Places can't be bought yet. So the sample people's offers fill them for a day after each start, to show what the
 * hotline looks like.
 */
export function placeSamples({ all, run, atomic, now }: Service): void {
  const samples = all<{ id: string }>("select id from listings where id like 'sample-listing-%' order by id");
  // The old samples are deleted in the same transaction, so another start renews their day without
  // leaving doubles, and a failure keeps the former ones.
  atomic(() => {
    run("delete from hotline_placements where listing like 'sample-listing-%'");
    for (const [index, { id }] of samples.entries())
      run("insert into hotline_placements (listing, slot, starts_at) values (?, ?, ?)", id, index * 5, now());
  });
}
