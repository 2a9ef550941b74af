/*
 * Inserts a listing straight into its table and takes from `plain` what the caller leaves out.
 */
import { randomUUID } from "node:crypto";
import type { Service } from "../service/service";

const plain = {
  status: "active",
  kind: "Продаю",
  category: "Товары",
  title: "Лодка",
  body: "На ходу",
  price: 1500,
  seller_type: "personal",
  item_condition: "used",
  rental_period: "unspecified",
  publication_days: 30,
};

/** Adds a listing with these columns and returns its id. */
export function addListing(
  service: Service,
  owner: string,
  fields: Record<string, string | number | null> = {},
): string {
  // Later spreads win, so `fields` can replace any default, even the id that is returned. Its keys
  // must be column names: they become part of the statement's text, while the values are bound by
  // name.
  const row = { ...plain, id: randomUUID(), owner, created: Date.now(), ...fields };
  const names = Object.keys(row);
  service.run(`insert into listings (${names}) values (${names.map((name) => `@${name}`)})`, row);
  return row.id;
}
