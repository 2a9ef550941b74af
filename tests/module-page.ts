import { createServer } from "node:http";
import { rolldown } from "rolldown";
import { operatorConstants } from "../scripts/operator.mjs";

export interface ModulePage {
  address: string;
  close(): Promise<void>;
}

/** Bundles one module of the source with everything that it imports. */
export async function bundleModule(file: string): Promise<string> {
  const transform = { define: operatorConstants };
  const build = await rolldown({ input: file, platform: "browser", tsconfig: "tsconfig.json", transform });
  const { output } = await build.generate({ format: "esm", codeSplitting: false });
  await build.close();
  return output[0].code;
}

/**
 * Serves an empty page that runs one module of the source with its imports, for tests and measurements of single
 * parts.
 */
export async function serveModule(file: string): Promise<ModulePage> {
  const code = await bundleModule(file);
  const server = createServer(({ url }, reply) => {
    const isScript = url === "/module.js";
    reply.setHeader("content-type", isScript ? "text/javascript" : "text/html");
    reply.end(
      isScript ? code : '<!doctype html><meta charset="utf-8"><script type="module" src="/module.js"></script>',
    );
  });
  await new Promise<void>((ready) => server.listen(0, "127.0.0.1", ready));
  const address = server.address();
  if (address === null || typeof address === "string") throw new Error("no port");
  return {
    address: `http://app.localhost:${address.port}`,
    async close() {
      server.closeAllConnections();
      await new Promise((done) => server.close(done));
    },
  };
}
