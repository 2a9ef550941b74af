import { vi } from "vitest";

// Gives waits in tests more than the usual second, because the machine may be busy. A successful wait isn't
// prolonged.
const { waitFor } = vi;
vi.waitFor = (work, options = {}) =>
  waitFor(work, typeof options === "number" ? options : { timeout: 10_000, ...options });
