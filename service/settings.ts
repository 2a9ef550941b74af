import { mkdirSync } from "node:fs";
import { resolve } from "node:path";

export interface Settings {
  port: number;
  /** Everything that the service keeps. */
  data: string;
  /** The public address, without a slash at its end. */
  site: string;
  /** The built pages and scripts. */
  files: string;
}

export function readSettings(environment: NodeJS.ProcessEnv = process.env): Settings {
  const port = Number(environment.PORT || 8080);
  if (!Number.isInteger(port) || port < 0 || port > 65535) throw new Error(`PORT is no port: ${environment.PORT}`);
  const data = resolve(environment.DATA || "data");
  mkdirSync(data, { recursive: true });
  const site = (environment.SITE || `http://app.localhost:${port}`).replace(/\/+$/, "");
  return { port, data, site, files: resolve(environment.FILES || "dist/site") };
}
