/**
 * Where a sign-in page at `address` leads after the sign-in, for example to a listing whose link was opened. The
 * pages pass the target on in their addresses, so that the browser stores nothing that could mislead the next user.
 */
export function wayOn({ searchParams }: URL, next: string): string {
  const listing = searchParams.get("listing");
  if (!listing) return next;
  const sent = new URLSearchParams({ listing });
  if (next === "/" || next === "/app") return `/?${sent}#market`;
  return /^\/(login|account)\b/.test(next) ? `${next}${next.includes("?") ? "&" : "?"}${sent}` : next;
}

/** Adds the target to the links of the page. */
export function leadLinksOn(address: URL): void {
  document.addEventListener("click", ({ target }) => {
    const link = target instanceof Element ? target.closest("a") : null;
    const next = link?.getAttribute("href");
    if (link && next) link.setAttribute("href", wayOn(address, next));
  });
}
