import { readFile, stat } from "node:fs/promises";
import { join, normalize } from "node:path";
import type { Context, Hono } from "hono";
import { releasePrefix, typeOf } from "../src/worker/file-types";
import { isKnown, mayPack, packed, tagOf } from "./light-replies";
import { ownFolder } from "./own-folder";
import type { Service } from "./service";
import { type Env, readSession } from "./session";
import type { Settings } from "./settings";

interface SiteFile {
  bytes: Buffer<ArrayBuffer>;
  etag: string;
  /** The compressed bytes, once somebody has asked for them. */
  packed?: Promise<Uint8Array<ArrayBuffer>>;
}

async function loadFile(path: string, head: string): Promise<SiteFile> {
  const bytes = Buffer.concat([Buffer.from(head), await readFile(path)]);
  return { bytes, etag: tagOf(bytes) };
}

const known = new Map<string, { stamp: string; file: Promise<SiteFile> }>();

/**
 * Reads a file of the site. Each is in memory only once until it changes, because some are large, and nobody knows how
 * many people load one at the same time, or how slowly.
 */
async function readSiteFile(folder: string, relative: string, head: string): Promise<SiteFile | null> {
  if (normalize(relative) !== relative || relative.includes("..") || relative.includes("\0")) return null;
  const path = join(folder, relative);
  try {
    const { size, mtimeMs, ino } = await stat(path);
    const stamp = [size, mtimeMs, ino, head].join();
    const last = known.get(path);
    if (last?.stamp === stamp) return await last.file;
    const file = loadFile(path, head);
    known.set(path, { stamp, file });
    return await file;
  } catch {
    known.delete(path);
    return null;
  }
}

/**
 * The Content-Security-Policy of all pages. They load only their own scripts, and no other site can show them in a frame
 * to catch the user's clicks.
 */
export function pagePolicy({ maps }: Pick<Settings, "maps">): string {
  // the digest of a large file is computed by WebAssembly
  const scripts = ["'self'", "'wasm-unsafe-eval'"];
  const rules = ["object-src 'none'", "base-uri 'none'", "form-action 'self'", "frame-ancestors 'self'"];
  if (maps) {
    // the map's script loads its modules from another host and draws in workers made from blobs
    scripts.push(new URL(maps.address).origin, "https://yastatic.net");
    rules.push("worker-src 'self' blob:");
  }
  return [`script-src ${scripts.join(" ")}`, ...rules].join("; ");
}

/** The app is served at three addresses without a redirect. */
const pages: Record<string, string> = { "/": "/index.html", "/app": "/index.html" };

/**
 * Pages that the service provides. Devices don't store them; without a network, the stored login page replaces them.
 */
const ownPages = ownFolder("pages");

const scriptsNeeded = `<!doctype html><html lang="ru"><meta charset="utf-8"><title>QUILBA</title>
<p>Для входа нужен JavaScript. Включите его в настройках браузера и <a href="/login">откройте страницу снова</a>.</p>`;

/**
 * Addresses by which newcomers reach the sign-in page. They lead signed-in users on to the app, while "?switch=1"
 * always shows the page.
 */
const newcomerQueries = new Set(["", "?from=website", "?new=1&from=website", "?from=android"]);

export function siteRoutes(app: Hono<Env>, service: Service): void {
  const { settings } = service;
  const policy = pagePolicy(settings);
  // the worker gives the policy to the pages that it has saved. A changed policy changes the script, so that browsers
  // install it anew
  const workerHead = `self.pagePolicy=${JSON.stringify(policy)};\n`;

  async function answer(context: Context, path: string, folder = settings.files): Promise<Response> {
    const type = typeOf(path);
    const file = type && (await readSiteFile(folder, path, path === "/sw.js" ? workerHead : ""));
    if (!file) return context.text("Такой страницы нет.", 404);
    const headers: Record<string, string> = {
      "content-type": type,
      "cache-control": "no-cache",
      etag: file.etag,
      vary: "accept-encoding",
      "x-content-type-options": "nosniff",
      ...(!/\.(js|css)$/.test(path) && { "content-security-policy": policy }),
    };
    if (isKnown(context, file.etag)) return context.body(null, 304, headers);
    const packable = /^(text|application)\/|svg/.test(type) && file.bytes.length > 500;
    if (packable && mayPack(context)) {
      // done once for each file: a second for the whole site, which is 6 % smaller then than with 7
      file.packed ??= packed(file.bytes, 10);
      return context.body(await file.packed, 200, { ...headers, "content-encoding": "br" });
    }
    return context.body(file.bytes, 200, headers);
  }

  // without scripts, the forms of the login page are sent here; their content is neither read nor stored
  app.post("/demo/js-required", (context) => context.html(scriptsNeeded, 200, { "content-security-policy": policy }));

  app.get("/login", async (context, next) => {
    const leadsToApp = newcomerQueries.has(new URL(context.req.url).search);
    if (leadsToApp && readSession(service, context)) return context.redirect("/");
    await next();
  });
  app.use("/:page{login|account|statistics|feedback}", async (context, next) => {
    await next();
    context.res.headers.set("cache-control", "no-store");
  });
  app.get("/:page{login|account|statistics|feedback}", (context) =>
    answer(context, `/${context.req.param("page")}.html`, ownPages),
  );

  app.get("*", (context) => {
    let path: string;
    try {
      path = decodeURIComponent(new URL(context.req.url).pathname);
    } catch {
      return context.text("Такой страницы нет.", 404);
    }
    if (path.startsWith(`${releasePrefix}/`)) path = path.slice(releasePrefix.length);
    return answer(context, pages[path] ?? path);
  });
}
