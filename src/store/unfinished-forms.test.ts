/*
 * Checks which saved chat texts still count as unsent once the server has been asked about them.
 * The drafts go into a device store that the tests have to themselves, and a faked read answers by
 * path. `send` must run before `count`, which leaves out what `send` found settled: a 404, or a
 * row of the same account with the same content.
 */
import { expect, test } from "vitest";
import { ApiError } from "../kit/request-json";
import { createTextDraftStore } from "./draft-store";
import { useDevice } from "./store-testing";
import { createUnfinishedForms } from "./unfinished-forms";

const openDevice = useDevice();

test("a text about a listing that is closed by now isn't counted: nobody finds back to it", async () => {
  const store = openDevice();
  const drafts = createTextDraftStore(store);
  for (const listing of ["open", "closed"])
    await drafts.save("anna", "chat", `listing-comment:${listing}`, '{"body":"Какая ширина?"}', listing, undefined);
  const forms = createUnfinishedForms(store, async (path) => {
    // A 404 settles the draft, while another failure would leave it counted. The open listing is
    // answered with `{}`, which holds no rows, so its text stays unsent.
    if (path === "listing-activity?listing=closed") throw new ApiError("Объявление снято с публикации.", 404);
    return path === "inbox" ? [] : {};
  });
  expect(await forms.count("anna")).toBe(2);
  await forms.send("anna");
  expect(await forms.count("anna")).toBe(1);
});

test("what stands there already isn't counted, though its answer was lost and the service has trimmed it", async () => {
  const store = openDevice();
  const drafts = createTextDraftStore(store);
  const typed = {
    "listing-reply:boat": { body: "Заберу сегодня ", price: "900.50" },
    "listing-review:boat": { body: "Всё честно\n", rating: "5" },
    "listing-review:bike": { rating: "4" },
    "listing-comment:boat": { body: "Вёсла есть?" },
    "post-comment:lake": { body: " Красиво" },
    "rental:house": { start: "2027-05-01", end: "2027-05-03" },
    "rental:hut": { start: "2027-05-01", end: "2027-05-03" },
  };
  // The `requestId` is dropped before the comparison, so the rows below match without having one.
  for (const [target, form] of Object.entries(typed))
    await drafts.save("anna", "chat", target, JSON.stringify({ requestId: target, ...form }), target, undefined);
  const by = (author: string, row: object) => ({ author, ...row });
  // Two of the seven drafts match, which leaves 5. In the reply about the boat, the typed text is
  // trimmed and "900.50" is compared as the number 900.5; the booking of the house has the same
  // guest and dates.
  const replies: Record<string, unknown> = {
    "listing-activity?listing=boat": {
      replies: [by("anna", { body: "Заберу сегодня", price: 900.5 })],
      reviews: [by("boris", { body: "Всё честно", rating: 5 })],
      comments: [{ name: "Борис", body: "Вёсла есть?" }],
    },
    "listing-activity?listing=bike": { reviews: [by("anna", { body: "Едет", rating: 3 })] },
    "posts/comments?post=lake": [{ name: "Борис", body: "Красиво" }],
    "rental-bookings?listing=house": { bookings: [{ guest: "anna", start: "2027-05-01", end: "2027-05-03" }] },
    "rental-bookings?listing=hut": { busy: [{ start: "2027-05-01", end: "2027-05-03" }] },
  };
  const forms = createUnfinishedForms(store, async (path) => replies[path] ?? []);
  await forms.send("anna");
  // the others are a changed rating, and what somebody else has written or taken alike
  expect(await forms.count("anna")).toBe(5);
});
