/**
 * Where a page of the sign-in at `address` leads on to. Who was sent a listing and had to sign in first ends there. The pages
 * hand it on in their addresses: the browser keeps nothing of it that could lead whoever comes next.
 */
export function wayOn({ searchParams }: URL, next: string): string {
  const listing = searchParams.get("listing");
  if (!listing) return next;
  const sent = new URLSearchParams({ listing });
  if (next === "/" || next === "/app") return `/?${sent}#market`;
  return /^\/(login|account)\b/.test(next) ? `${next}${next.includes("?") ? "&" : "?"}${sent}` : next;
}

/** The links of the page lead there, too. */
export function leadLinksOn(address: URL): void {
  document.addEventListener("click", ({ target }) => {
    const link = target instanceof Element ? target.closest("a") : null;
    const next = link?.getAttribute("href");
    if (link && next) link.setAttribute("href", wayOn(address, next));
  });
}
