import type { App } from "../app/app";
import { readFresh } from "../kit/fresh-read";
import { readListings } from "../model/listing";

/** The address of the page names a listing that somebody was sent, until it has been opened. */
export async function openSentListing(
  { state, notice, press }: Pick<App, "state" | "notice" | "press">,
  { owner, isCurrent }: { owner: string; isCurrent: () => boolean },
): Promise<void> {
  const address = new URL(location.href);
  const id = address.searchParams.get("listing");
  // a newcomer first tells who he is; then the screen is drawn anew
  if (!id || !state.me?.profile) return;
  // a copy that doesn't have it proves nothing
  const rows = readListings(await readFresh(`listings?${new URLSearchParams({ listing: id })}`, owner));
  if (!isCurrent()) return;
  address.searchParams.delete("listing");
  history.replaceState(history.state, "", address);
  if (rows.some((row) => row.id === id)) await press({ listing: id });
  else notice("Объявление снято с публикации или недоступно");
}
