import { serve } from "@hono/node-server";
import { Hono } from "hono";
import { onceTable } from "./once";
import { Refusal } from "./refusal";
import { openService, type Service } from "./service";
import { type Env, requireAccount, sessionTables } from "./session";
import { readSettings } from "./settings";
import { shellRoutes } from "./shell";
import { siteRoutes } from "./site";

/** The whole service as one request handler. */
export function createServer(service: Service): Hono<Env> {
  service.db.exec(sessionTables + onceTable);
  const app = new Hono<Env>();

  app.onError((error, context) => {
    if (error instanceof Refusal) return context.json({ error: error.message, ...error.more }, error.status);
    console.error(error);
    return context.json({ error: "Ошибка сервера. Повторите позже." }, 500);
  });
  app.use("/api/*", async (context, next) => {
    await next();
    context.res.headers.set("cache-control", context.res.headers.get("cache-control") ?? "no-store");
  });
  app.use("/auth/*", async (context, next) => {
    await next();
    context.res.headers.set("cache-control", "no-store");
  });
  app.get("/healthz", (context) => context.json({ ok: true }));

  app.use("/api/*", requireAccount(service));
  shellRoutes(app, service);

  app.all("/api/*", (context) => context.json({ error: "Такого адреса нет." }, 404));
  app.all("/auth/*", (context) => context.json({ error: "Такого адреса нет." }, 404));
  siteRoutes(app, service);
  return app;
}

if (process.argv[1]?.endsWith("server.ts")) {
  const service = openService(readSettings());
  const { port, site } = service.settings;
  const server = serve({ fetch: createServer(service).fetch, port, hostname: "127.0.0.1" }, () => {
    console.log(`QUILBA is ready: ${site}`);
  });
  const stop = () => {
    server.close();
    service.db.close();
    process.exit(0);
  };
  process.on("SIGTERM", stop);
  process.on("SIGINT", stop);
}
