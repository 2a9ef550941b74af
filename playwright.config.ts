import { defineConfig } from "@playwright/test";
import { pageEnginePath } from "./scripts/machine.mjs";
import { browserArgs } from "./scripts/test-browser.mjs";

// the tests and the service live by the clock of the people in the browser, whatever the machine's is
process.env.TZ = "Europe/Moscow";

/** Whole journeys of people, each against a service of its own (tests/service.ts). */
export default defineConfig({
  testDir: "tests",
  // two busy cores need 40 s for the longest journey
  timeout: 120_000,
  expect: { timeout: 10_000 },
  fullyParallel: true,
  // a machine that is busy with something else may miss a deadline; the report names such a test
  retries: 2,
  // beside each of them a browser and a service are busy: with one for each core all of them take longer
  workers: "50%",
  reporter: [["list"]],
  use: {
    locale: "ru-RU",
    timezoneId: process.env.TZ,
    viewport: { width: 1280, height: 800 },
    launchOptions: {
      executablePath: pageEnginePath(),
      args: browserArgs,
    },
  },
});
