/*
 * Plays the return from the profile in a browser: an address naming an offer and an hour has to
 * end in the booking question, whichever of the two requests answers last.
 */
import { afterEach, expect, test } from "vitest";
import { page } from "vitest/browser";
import type { BeautyPage } from "./beauty-page";
import { createOffers } from "./service-offers";

const address = location.href;
afterEach(() => {
  history.replaceState(null, "", address);
  document.querySelector("dialog")?.close();
});

test.each(["beauty/services", "beauty/slots?service=cut"])(
  "the hour that was chosen before the profile is asked about when %s answers last",
  async (late) => {
    // This has to precede `createOffers`, which reads the address as soon as it is called.
    history.replaceState(null, "", "?offer=cut&hour=noon");
    const replies: Record<string, object[]> = {
      "beauty/services": [{ id: "cut", owner: "anna", title: "Стрижка", price: 900 }],
      "beauty/slots?service=cut": [{ id: "noon", start: Date.UTC(2030, 4, 1, 9) }],
    };
    let answer = (): void => undefined;
    // The promise runs its callback at once, so `answer` is already the real resolver when the
    // test calls it.
    const line = new Promise<void>((resolve) => {
      answer = resolve;
    });
    const failures: unknown[] = [];
    const offers = createOffers(
      {
        owner: "boris",
        async api(path: string) {
          if (path === late) await line;
          return replies[path];
        },
        buttons: () => undefined,
        guarded: (work: () => Promise<unknown>) => work().catch((error) => failures.push(error)),
      } as unknown as BeautyPage,
      () => undefined,
    );
    // the account is there, and the search begins
    await new Promise((resolve) => setTimeout(resolve));
    // Empties the shared hours as a new search does. The booking still finds "noon", because it
    // uses the list that its own request returned.
    offers.forgetTimes();
    answer();
    await expect.element(page.getByRole("dialog")).toHaveTextContent("Стрижка");
    expect(failures).toEqual([]);
  },
);
