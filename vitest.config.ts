import { ServerResponse } from "node:http";
import { playwright } from "@vitest/browser-playwright";
import type { Plugin } from "vite";
import { defineConfig } from "vitest/config";
import { pageEnginePath } from "./scripts/machine.mjs";
import { operatorConstants } from "./scripts/operator.mjs";
import { browserArgs } from "./scripts/test-browser.mjs";

/**
 * Lets the browser keep the modules for the whole run; otherwise every test file would ask for each of them again. While
 * somebody edits (`vitest` without "run"), they may change at any time. They come without their source maps, which are
 * longer than the code: the runner has them for its report.
 */
const lightModules: Plugin = {
  name: "light-modules",
  configureServer({ middlewares }) {
    if (!process.argv.includes("run")) return;
    middlewares.use((request, reply, next) => {
      if (/\.(ts|m?js)(\?|$)/.test(request.url ?? "")) {
        // vite and vitest both set this header later, each to another value
        const { setHeader, end } = ServerResponse.prototype;
        setHeader.call(reply, "cache-control", "max-age=3600");
        reply.setHeader = (name, value) => (/^cache-control$/i.test(name) ? reply : setHeader.call(reply, name, value));
        reply.end = (code?: unknown) =>
          end.call(reply, typeof code === "string" ? code.split("\n//# sourceMappingURL=data:")[0] : code, "utf8");
      }
      next();
    });
  },
};

/**
 * Lets a page join the run with its second connection when its first one fails, which happens in one of some ten runs.
 * The page connects again by itself, but the message that starts its tests would wait for the first connection, and the
 * whole run with it, forever.
 */
const secondConnection: Plugin = {
  name: "second-connection",
  transformIndexHtml: () => [{ tag: "script", children: `(${hearLaterConnection})()`, injectTo: "head-prepend" }],
};

/** Runs in the page: whoever waits for a connection is also served by a later one. */
function hearLaterConnection() {
  const connections = new Map<string, WebSocket>();
  window.WebSocket = class extends WebSocket {
    constructor(...options: ConstructorParameters<typeof WebSocket>) {
      super(...options);
      const earlier = connections.get(this.url);
      connections.set(this.url, this);
      this.addEventListener("open", () => earlier?.dispatchEvent(new Event("open")));
    }
  };
}

/** Browser code runs in the real browser, the local service in Node. Journeys have a runner of their own (tests/). */
export default defineConfig({
  test: {
    // processes for the service's tests, each of which loads all modules; the browser's tests take longer in any case,
    // and don't follow this number
    maxWorkers: 2,
    projects: [
      {
        define: operatorConstants,
        plugins: [lightModules, secondConnection],
        // found late, they would reload the page in the middle of a test
        optimizeDeps: { include: ["hash-wasm", "idb", "leaflet", "libphonenumber-js/min"] },
        test: {
          name: "browser",
          include: ["src/**/*.test.ts"],
          setupFiles: ["tests/module-test-setup.ts"],
          // hundreds of real database writes take their time while the machine has other work
          testTimeout: 60_000,
          // a film recorded while the machine has other work may have no picture; the report names such a test
          retry: 1,
          expect: { poll: { timeout: 10_000 } },
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({
              launchOptions: {
                executablePath: pageEnginePath(),
                args: browserArgs,
              },
            }),
            instances: [{ browser: "chromium" }],
          },
        },
      },
      {
        test: {
          name: "node",
          include: ["service/**/*.test.ts", "scripts/**/*.test.ts"],
          // the service's modules keep nothing from one test for the next, so many files share them
          isolate: false,
          // one test builds the site three times: a busy machine needs most of the usual 5 s for it
          testTimeout: 30_000,
        },
      },
    ],
  },
});
