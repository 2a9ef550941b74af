/*
 * Times reads that fail and reads that succeed, checks the lines this leaves in the header menu,
 * and checks which requests get a label at all.
 */
import { afterEach, expect, test, vi } from "vitest";
import { measureDemoRead, timingLabel } from "./read-timing";

afterEach(() => document.body.replaceChildren());

const reply = (headers = {}) => ({ response: Response.json({}, { headers }), data: {} });

test("the menu lists the last 30 reads, failures and copies included", async () => {
  document.body.innerHTML = '<nav class="header-menu"></nav>';
  // The error has to reach the caller unchanged, and the read still has to appear in the list.
  await expect(measureDemoRead("/api/inbox", {}, () => Promise.reject(new Error("нет сети")))).rejects.toThrow(
    "нет сети",
  );
  // If the list is missing, `lines` gives an empty array and the wait below fails.
  const list = document.querySelector<HTMLDetailsElement>("#demo-read-timings");
  if (list) list.open = true;
  const lines = () => document.querySelector("#demo-read-timings pre")?.textContent?.split("\n") ?? [];
  await vi.waitFor(() => expect(lines()[0]).toMatch(/^Список чатов: \d+ мс · ошибка$/));
  // With the failed read that makes 31, so the failure must have dropped out of the 30 lines.
  for (let count = 0; count < 30; count += 1)
    await measureDemoRead("/api/me?x=1", {}, async () => reply({ "x-quilba-offline": "1" }));
  expect(lines()).toHaveLength(30);
  expect(lines()[0]).toMatch(/^Профиль: \d+ мс · 200 · сохранённая копия$/);
});

test("writes and other reads are not timed", () => {
  expect(timingLabel("/api/thread?scope=chat")).toBe("Переписка");
  expect(timingLabel("/api/me", { method: "POST" })).toBeNull();
  expect(timingLabel("/api/people")).toBeNull();
});
