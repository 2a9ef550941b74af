import { isRecord, textOf } from "../kit/records";
import { createTextSearch, foldText } from "../kit/search-text";
import type { LoadedSnapshot, OfflineStore } from "../store/offline-store";
import { beautyAudienceIds } from "./listing-rows";
import { offlineCacheKey } from "./offline-policy";

/**
 * Searches the saved listings. The device has the newest ones, and the server's answers to earlier searches, which
 * reach further back.
 */

type Row = Record<string, unknown>;

export interface ListingSearchOptions {
  store: Pick<OfflineStore, "loadSnapshot">;
  owner: string | null;
  epoch: number;
  url: URL;
}

export interface ListingSearchResult {
  value: Row[];
  /** When the list that was searched had been saved. */
  saved: number;
}

/** Fields of a search that the device can judge. With any other field only the server can answer. */
const knownFields = new Set(
  "q city district country kind category mine others listing owner audience limit radius lat lng".split(" "),
);
const newestLists = ["/api/listings?mine=all", "/api/listings"];
/** How many listings the server gives, the newest first. */
export const mostRows = 500;
const mostKilometres = 40_000;

const fold = (value: unknown): string => foldText(textOf(value));
const createdOf = ({ created }: Row): number => Number(created);

const searchedText = ({ title, body, author, name, bio, topic, description, nickname, phone }: Row): string =>
  fold([title, body, author, name, bio, topic, description, nickname && `@${nickname}`, phone].map(textOf).join(" "));

/**
 * The saved lists to search. Rows have no coordinates, so a search around a point needs an answer for the same area.
 */
function listsToSearch(url: URL, radius: number): string[] {
  if (radius === 0) return newestLists;
  const area = new URL(url);
  area.searchParams.delete("q");
  return [offlineCacheKey(area)];
}

function createFilter({ searchParams: fields }: URL, owner: string): (row: Row) => boolean {
  const wanted = (name: string) => fields.get(name) ?? "";
  const [city, district, country] = ["city", "district", "country"].map((name) => fold(wanted(name).trim()));
  const isFound = createTextSearch(wanted("q"));
  const mine = wanted("mine");
  const isEqual = (name: string, value: unknown) => !wanted(name) || value === wanted(name);
  const isForBeauty = ({ audiences }: Row) =>
    Array.isArray(audiences) && beautyAudienceIds.some((id) => audiences.includes(id));
  return (row) => {
    const isOwn = row.owner === owner;
    return (
      (!mine || mine === "all" || isOwn) &&
      !(isOwn && wanted("others")) &&
      (row.status === "active" || (mine !== "" && isOwn)) &&
      isEqual("listing", row.id) &&
      isEqual("owner", row.owner) &&
      isEqual("kind", row.kind) &&
      isEqual("category", row.category) &&
      (wanted("audience") !== "beauty" || isForBeauty(row)) &&
      (!country || fold(row.country) === country) &&
      fold(row.city).includes(city ?? "") &&
      fold(row.district).includes(district ?? "") &&
      isFound(searchedText(row))
    );
  };
}

/**
 * Whether this read asks for the few newest listings. The list that was read ahead has them, so they get no copy of
 * their own.
 */
export const isInNewestList = ({ pathname, searchParams: fields }: URL): boolean =>
  pathname === "/api/listings" && fields.has("limit") && !fields.get("radius");

/** Adds to the found listings the older ones that the server once gave for the same search. */
function joinOlder(found: Row[], newest: Row[], answer: unknown): Row[] {
  const end = newest[mostRows - 1];
  if (!end || !Array.isArray(answer)) return found;
  const ids = new Set(found.map(({ id }) => id));
  const older = answer.filter(isRecord).filter((row) => createdOf(row) < createdOf(end) && !ids.has(row.id));
  return [...found, ...older].toSorted((a, b) => createdOf(b) - createdOf(a));
}

/** Answers null when the device can't judge the search, or has the server's own answer to it and no newer list. */
export async function searchOfflineListings({
  store,
  owner,
  epoch,
  url,
}: ListingSearchOptions): Promise<ListingSearchResult | null> {
  const { pathname, searchParams: fields } = url;
  if (!owner || pathname !== "/api/listings" || [...fields.keys()].some((name) => !knownFields.has(name))) return null;
  const radius = Number(fields.get("radius") ?? 0);
  if (!(radius === 0 || (radius >= 1 && radius <= mostKilometres))) return null;

  const load = async (path: string): Promise<LoadedSnapshot | null> => {
    const copy = await store.loadSnapshot(owner, path);
    return copy?.epoch === epoch ? copy : null;
  };
  let list: LoadedSnapshot | null = null;
  for (const path of listsToSearch(url, radius)) list ??= await load(path);
  const answer = await load(offlineCacheKey(url));
  if (!list || !Array.isArray(list.value) || (answer && answer.saved >= list.saved)) return null;

  const rows = list.value.filter(isRecord);
  const found = rows.filter(createFilter(url, owner));
  const all = radius === 0 ? joinOlder(found, rows, answer?.value) : found;
  return { value: all.slice(0, Number(fields.get("limit")) || undefined), saved: list.saved };
}
