/*
 * Searches saved listings as the server would, without a network. The search helper builds the
 * address, serves copies from a plain object and reduces the rows found to their ids, so a case
 * reads as query, copies and expected ids. The tests go from filters over one list to the choice
 * between copies, then to merging with a saved answer of the server, and last to the questions
 * that a copy can't answer.
 */
import { expect, test } from "vitest";
import { searchOfflineListings } from "./offline-listings";

const row = (id: string, more = {}) => ({
  id,
  owner: "boris",
  status: "active",
  title: "",
  body: "",
  kind: "Продаю",
  category: "Товары",
  created: 1,
  country: "Россия",
  city: "Казань",
  district: "",
  audiences: [],
  ...more,
});
/**
 * The rows differ in the fields that the queries aim at. "own" is found for the beauty audience
 * through "spa", which belongs to that group. "ended" is found although its term is over: this
 * search goes by the saved status and doesn't judge the end.
 */
const rows = [
  row("boat", { title: "Лодка", body: "С вёслами", district: "Вахитовский" }),
  row("ended", { published_until: 1, city: "Набережные Челны" }),
  row("work", { kind: "Работа", category: "Доставка", country: "Россия, Москва", author: "Борис", nickname: "ladoga" }),
  row("own", { owner: "anna", status: "closed", audiences: ["retail", "spa"] }),
  row("his closed", { status: "closed" }),
];

type Copies = Record<string, { value: unknown; saved: number; epoch?: number }>;

async function search(query: string, copies: Copies, { owner = "anna" as string | null, path = "/api/listings" } = {}) {
  const loadSnapshot = async (_: string, key: string) =>
    copies[key] ? { epoch: 3, etag: null, ...copies[key] } : null;
  const url = new URL(`${path}?${query}`, "http://device");
  const found = await searchOfflineListings({ store: { loadSnapshot }, owner, epoch: 3, url });
  return found && { ...found, value: found.value.map(({ id }) => id) };
}
const all: Copies = { "/api/listings?mine=all": { value: rows, saved: 7 } };

test.each([
  ["", ["boat", "ended", "work"]],
  ["mine=all&q=", ["boat", "ended", "work", "own"]],
  ["mine=1", ["own"]],
  ["q= ЛОДКА с вёс", ["boat"]],
  ["q=веслами лодка", ["boat"]],
  ["q=@ladoga", ["work"]],
  ["q=борис", ["work"]],
  ["kind=Работа&category=Доставка", ["work"]],
  ["country=россия&city=челны ", ["ended"]],
  ["district=вах", ["boat"]],
  ["listing=work", ["work"]],
  ["owner=boris&limit=2", ["boat", "ended"]],
  ["audience=beauty&mine=1", ["own"]],
  ["others=1&mine=all", ["boat", "ended", "work"]],
  ["audience=other&radius=0&limit=1", ["boat"]],
])("%s finds %j", async (query, value) => {
  // Words may stand in any order and in different fields, case doesn't matter, and "е" finds "ё".
  // City and district match by a part of the name.
  expect(await search(query, all)).toEqual({ value, saved: 7 });
});

test("the plain list is searched as long as there is no better one", async () => {
  const plain = { "/api/listings": { value: rows.slice(1), saved: 8 } };
  expect(await search("kind=Продаю", plain)).toEqual({ value: ["ended"], saved: 8 });
  // The copy with mine=all is preferred although the plain one is younger, 8 against 7; "boat"
  // stands in that copy alone.
  expect(await search("kind=Продаю", { ...plain, ...all })).toEqual({ value: ["boat", "ended"], saved: 7 });
});

test("around a point only an answer for the same area is searched", async () => {
  const area = "lat=55.8&lng=49.1&radius=40000";
  const copies = { ...all, [`/api/listings?${area}`]: { value: [rows[0], rows[2]], saved: 5 } };
  expect(await search(`q=лодка&${area}`, copies)).toEqual({ value: ["boat"], saved: 5 });
  // The full list is there as well, but its rows tell no position, so it can't say what lies
  // within this radius.
  expect(await search("q=лодка&lat=55.8&lng=49.1&radius=10", copies)).toBeNull();
});

test("the server's own answer stands as long as no list is younger, and then adds what that doesn't reach", async () => {
  const newest = Array.from({ length: 500 }, (_, place) => row(`n${place}`, { created: 1000 - place, title: "Лодка" }));
  const liked = row("liked", { created: 20, title: "Лодка", owner: "vera" });
  // 500 rows reach from 1000 down to 501, and "liked" is an extra one from far below. It must not
  // count as the reach of the list, or "old" at 30 would seem to be deleted.
  const list = { value: [...newest.slice(0, 499), row("last", { created: 501 }), liked], saved: 7 };
  // one listing that the newest list should contain, and two older ones
  const answer = [row("gone", { created: 600 }), row("old", { created: 30 }), row("older", { created: 10 }), liked];
  const copies = (saved: number) => ({
    "/api/listings?mine=all": list,
    "/api/listings?q=%D0%BB%D0%BE%D0%B4%D0%BA%D0%B0": { value: answer, saved },
  });
  // Saved at the same time, the list is no younger, so the search gives way to the server's
  // answer.
  expect(await search("q=лодка", copies(7))).toBeNull();
  const found = await search("q=лодка", copies(6));
  // 499 rows of the list match, as "last" has no title. "old", "liked" and "older" make 502:
  // "liked" is in both and counts once, while "gone" at 600 lies within the reach of the list, is
  // missing there and is dropped.
  expect(found?.value).toHaveLength(502);
  // The added rows are sorted in by creation time: 30, 20, 10.
  expect(found?.value.slice(-4)).toEqual(["n498", "old", "liked", "older"]);
});

test.each([
  ["another field", "sort=new", {}, all],
  ["a chosen territory", "area=0", {}, all],
  ["a radius below a kilometre", "radius=0.5&lat=1&lng=1", {}, all],
  ["one around the earth", "radius=40001&lat=1&lng=1", {}, all],
  ["no account", "", { owner: null }, all],
  ["another list", "", { path: "/api/people" }, all],
  ["nothing saved", "", {}, {}],
  ["a copy that is no list", "", {}, { "/api/listings?mine=all": { value: {}, saved: 7 } }],
  ["an account that has changed", "", {}, { "/api/listings?mine=all": { value: rows, saved: 7, epoch: 4 } }],
])("%s: no answer", async (_, query, options, copies) => {
  // Null means that the copies can't answer, which is not the same as an empty list of finds. A
  // radius of 0 was accepted above, but 0.5 is refused.
  expect(await search(query, copies, options)).toBeNull();
});
