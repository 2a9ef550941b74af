/*
 * Checks which terms a republish request accepts and that repeats of it stay identical.
 */
import { expect, test } from "vitest";
import { createRepublishRequest } from "./listing-publication-ui";

test("a listing is published once more under one id, for the term that was first chosen", () => {
  // The spare id would show up in the second request if one were drawn per call.
  const ids = ["first", "second"];
  const request = createRepublishRequest(
    { id: "bike", status: "active", published_until: 5 },
    { uuid: () => ids.shift() ?? "" },
  );
  // A refused term isn't remembered, so 30 still becomes the first choice.
  expect(() => request(14)).toThrow("Выберите оплаченный срок 15 или 30 дней");
  const sent = request(30);
  expect(sent).toEqual({ id: "bike", days: 30, requestId: "first", expectedStatus: "active", expectedUntil: 5 });
  expect(request(30)).toEqual(sent);
  expect(() => request(15)).toThrow("Для изменения срока откройте форму повторно");
});
