/** The search text of the chat list, for one account. It lives as long as the page and is never stored. */
export function createInboxQueryMemory() {
  let account: string | null = null;
  let text = "";

  function save(owner: string | null, query: string): void {
    account = owner || null;
    text = account ? query : "";
  }

  return {
    read: (owner: string | null): string => (owner !== null && owner === account ? text : ""),
    save,
    clear: () => save(null, ""),
  };
}
