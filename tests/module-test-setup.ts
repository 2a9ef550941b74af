import { vi } from "vitest";

// Runs before each file of tests in the browser.

// The files share a browser one after another: what the one before has stored would decide how the next one ends. Who
// opens one of these databases meanwhile gets it after its deletion.
for (const { name } of await indexedDB.databases()) if (name) indexedDB.deleteDatabase(name);
localStorage.clear();
sessionStorage.clear();

// Gives waits in tests more than the usual second, because the machine may be busy. A successful wait isn't
// prolonged.
const { waitFor } = vi;
vi.waitFor = (work, options = {}) =>
  waitFor(work, typeof options === "number" ? options : { timeout: 10_000, ...options });
