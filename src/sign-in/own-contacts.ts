import { orElse } from "../kit/faults";
import { elementOf, fill, html } from "../kit/html";
import type { AuthCall } from "./auth-request";

/**
 * Names the addresses and numbers that open the account, before the given element. The returned function reads them
 * anew.
 */
export function mountOwnContacts(before: HTMLElement, call: AuthCall): () => Promise<void> {
  const section = elementOf(
    html`<section class="own-contacts" aria-label="Почта и телефон для входа" hidden></section>`,
  );
  before.before(section);

  return async function load(): Promise<void> {
    // the page also works without this list
    const reply = await call("contacts").catch(orElse(null));
    const contacts = Array.isArray(reply) ? reply.filter((contact) => typeof contact === "string") : [];
    if (contacts.length === 0) return;
    fill(
      section,
      html`<h2>Почта и телефон для входа</h2><ul>${contacts.map((contact) => html`<li>${contact}</li>`)}</ul>`,
    );
    section.hidden = false;
  };
}
