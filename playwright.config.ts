import { availableParallelism } from "node:os";
import { defineConfig } from "@playwright/test";
import { pageEnginePath } from "./scripts/machine.mjs";
import { browserArgs } from "./scripts/test-browser.mjs";

/** Whole journeys of people, each against a service of its own (tests/service.ts). */
export default defineConfig({
  testDir: "tests",
  // two busy cores need 40 s for the longest journey
  timeout: 120_000,
  expect: { timeout: 10_000 },
  fullyParallel: true,
  // a machine that is busy with something else may miss a deadline; the report names such a test
  retries: 2,
  workers: availableParallelism(),
  reporter: [["list"]],
  use: {
    locale: "ru-RU",
    timezoneId: "Europe/Moscow",
    viewport: { width: 1280, height: 800 },
    launchOptions: {
      executablePath: pageEnginePath(),
      args: browserArgs,
    },
  },
});
