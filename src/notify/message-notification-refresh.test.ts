/*
 * Feeds the check with answers made by hand and compares both flags of its verdict. Each row is
 * then tried again as an outdated attempt, which is refused before a request is sent.
 */
import { expect, test } from "vitest";
import { refreshMessageNotification } from "./message-notification-refresh";

const copy = { headers: { "x-quilba-offline": "1" } };

// The answers are functions, so the rejected promise of the last row is created only when its test
// awaits it.
for (const [name, answer, canOpen, serverConfirmed] of [
  ["the own account", () => Response.json({ id: "boris" }), true, true],
  ["a copy of the device", () => Response.json({ id: "boris" }, copy), true, false],
  ["another account", () => Response.json({ id: "anna" }), false, false],
  ["nobody", () => Response.json({}, { status: 401 }), false, false],
  ["a failing server", () => Response.json({}, { status: 500 }), true, false],
  ["silence", () => Promise.reject(new Error("late")), true, false],
] as const)
  test(`${name}: ${canOpen ? "opens" : "stays closed"}`, async () => {
    const request = async () => {
      const response = await answer();
      return { response, data: await response.json() };
    };
    const options = { owner: "boris", request, isCurrent: () => true };
    expect(await refreshMessageNotification(options)).toEqual({ canOpen, serverConfirmed });
    expect((await refreshMessageNotification({ ...options, isCurrent: () => false })).canOpen).toBe(false);
  });
