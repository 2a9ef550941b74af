import type { App } from "../app/app";
import { orElse } from "../kit/faults";
import type { Lifetime } from "../kit/lifetime";
import { isRecord } from "../kit/records";
import { createTickets } from "../kit/ticket";

const isAdult = (details: unknown): boolean =>
  isRecord(details) && typeof details.age === "number" && details.age >= 18;

/**
 * Hides the ways to sections for adults from everybody who isn't known to be 18. The entries are drawn hidden and ask here:
 * `show` gets the answer, and a new one when the birth date changes. Without an answer they stay hidden, and the return of
 * the network asks again.
 */
export function followAdultAge(
  { api, getOwner }: Pick<App, "api" | "getOwner">,
  life: Lifetime,
  show: (isAdult: boolean) => void,
): void {
  const tickets = createTickets(getOwner);
  let isAnswered = false;

  async function askAge(): Promise<void> {
    const { isCurrent } = tickets.take();
    const owner = getOwner();
    const details = owner ? await api("account-details", undefined, owner).catch(orElse(null)) : null;
    if (life.ended || !isCurrent()) return;
    isAnswered = details !== null;
    show(isAdult(details));
  }

  life.listen(window, "quilba-own-profile-updated", askAge);
  life.listen(window, "quilba-account-context-changed", askAge);
  life.listen(window, "quilba-online", () => {
    if (!isAnswered) void askAge();
  });
  void askAge();
}

/** For a section that was opened by its address. The device's copy may say yes, only the server says no. */
export async function isAdultAccount({ api }: Pick<App, "api">, owner: string): Promise<boolean> {
  const ask = async (serverFirst: boolean) => isAdult(await api("account-details", undefined, owner, { serverFirst }));
  return (await ask(false)) || ask(true);
}
