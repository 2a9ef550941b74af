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
    if (path === "listing-activity?listing=closed") throw new ApiError("Объявление снято с публикации.", 404);
    return path === "inbox" ? [] : {};
  });
  expect(await forms.count("anna")).toBe(2);
  await forms.send("anna");
  expect(await forms.count("anna")).toBe(1);
});
