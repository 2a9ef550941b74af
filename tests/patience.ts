import { vi } from "vitest";

// A busy machine needs more than the usual second to bring what a test waits for. A fulfilled wait ends as early as ever.
const { waitFor } = vi;
vi.waitFor = (work, options = {}) =>
  waitFor(work, typeof options === "number" ? options : { timeout: 10_000, ...options });
