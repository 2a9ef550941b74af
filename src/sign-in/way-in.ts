/**
 * Where the sign-in leads: into the app. Who was sent a listing and had to sign in first ends there. The pages of the
 * sign-in lead from one to another, so the tab keeps it.
 */
const key = "quilba-sent-listing";

/** The app names it in the address that it leaves to. */
export function keepSentListing({ searchParams }: URL, tab: Storage = sessionStorage): void {
  const listing = searchParams.get("listing");
  if (listing) tab.setItem(key, listing);
}

/** Into the app at `address`, when nothing else was looked for. */
export function wayIn(address: string, tab: Storage = sessionStorage): string {
  const listing = tab.getItem(key);
  tab.removeItem(key);
  return listing ? `/?${new URLSearchParams({ listing })}#market` : address;
}

/** The links of the page that go into the app lead there, too. */
export function leadLinksIn(): void {
  document.addEventListener("click", ({ target }) => {
    const link = target instanceof Element ? target.closest<HTMLAnchorElement>('a[href="/"]') : null;
    if (link) link.href = wayIn("/");
  });
}
