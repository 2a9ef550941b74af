import { isRecord } from "../kit/records";
import { type Fetcher, requestJson } from "../kit/request-json";

interface CountryCode {
  region: string;
  code: string;
}

function readCountryCode(row: unknown): CountryCode {
  if (!isRecord(row) || typeof row.region !== "string" || typeof row.code !== "string") throw new Error("no country");
  return { region: row.region, code: row.code };
}

/**
 * Replaces the single country in the markup by all countries, sorted in Russian. Fails when the list doesn't arrive
 * in time.
 */
export async function fillCountrySelect(
  select: HTMLSelectElement,
  { fetcher, timeoutMs = 8_000 }: { fetcher?: Fetcher; timeoutMs?: number } = {},
): Promise<void> {
  const { response, data } = await requestJson("/demo-country-codes.json", {}, { fetcher, timeoutMs });
  if (!response.ok || !Array.isArray(data)) throw new Error("no list of countries");
  const names = new Intl.DisplayNames("ru", { type: "region" });
  const { compare } = new Intl.Collator("ru");
  const rows = data
    .map(readCountryCode)
    .map(({ region, code }) => ({ region, code, name: names.of(region) ?? region }))
    .sort((a, b) => compare(a.name, b.name));
  // several countries share a code, and Russia is preferred
  const chosen =
    rows.find(({ region, code }) => region === "RU" && code === select.value) ??
    rows.find(({ code }) => code === select.value) ??
    rows.find(({ region }) => region === "RU");
  select.replaceChildren(
    ...rows.map((row) => new Option(`${row.name} +${row.code}`, row.code, row === chosen, row === chosen)),
  );
}
