import { cp, mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test as base, TestService } from "./service";

/** A service whose site lies in the folder "now" of `site`, so that a test can replace it by the next release. */
export const test = base.extend<{ site: string }>({
  // biome-ignore lint/correctness/noEmptyPattern: the runner reads the names from the pattern
  site: async ({}, use) => {
    const folder = await mkdtemp(join(tmpdir(), "quilba-site-"));
    await cp("dist/site", join(folder, "now"), { recursive: true });
    await use(folder);
    await rm(folder, { recursive: true, force: true });
  },
  service: async ({ site }, use) => {
    const service = await TestService.open(join(site, "now"));
    await use(service);
    await service.passOn();
  },
});
