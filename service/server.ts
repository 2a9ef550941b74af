import { serve } from "@hono/node-server";
import { Hono } from "hono";
import { bodyLimit } from "hono/body-limit";
import { addressBookRoutes, addressBookTable } from "./address-book";
import { authRoutes, authTables } from "./auth";
import { avatarRoutes, avatarTable } from "./avatars";
import { chatRoutes, chatTables, forgetExpired } from "./chats";
import { fileRoutes, fileTable } from "./files";
import { groupRoutes, groupTables } from "./groups";
import { inboxRoutes } from "./inbox";
import { messageActionRoutes, reportTable } from "./message-actions";
import { noteRoutes, noteTables } from "./notes";
import { onceTable } from "./once";
import { outboxRoutes, outboxTable } from "./outbox";
import { peopleRoutes } from "./people";
import { pinRoutes, pinTable } from "./pins";
import { privacyRoutes, privacyTables } from "./privacy";
import { profileRoutes } from "./profile";
import { Refusal } from "./refusal";
import { addSamples, welcome } from "./samples";
import { openService, type Service } from "./service";
import { type Env, requireAccount, sessionTables } from "./session";
import { sessionRoutes } from "./sessions";
import { readSettings, refuseStart } from "./settings";
import { shellRoutes } from "./shell";
import { siteRoutes } from "./site";
import { stagingRoutes, stagingTable } from "./staging";
import { threadRoutes } from "./thread";
import { unbuiltRoutes } from "./unbuilt";

const tables = [
  sessionTables,
  authTables,
  pinTable,
  onceTable,
  privacyTables,
  avatarTable,
  fileTable,
  chatTables,
  groupTables,
  reportTable,
  outboxTable,
  stagingTable,
  noteTables,
  addressBookTable,
];

const sections = [
  shellRoutes,
  profileRoutes,
  avatarRoutes,
  privacyRoutes,
  inboxRoutes,
  chatRoutes,
  threadRoutes,
  messageActionRoutes,
  outboxRoutes,
  stagingRoutes,
  fileRoutes,
  groupRoutes,
  noteRoutes,
  peopleRoutes,
  addressBookRoutes,
  unbuiltRoutes,
];

/** The whole service as one request handler. */
export function createServer(service: Service): Hono<Env> {
  service.db.exec(tables.join("\n"));
  const app = new Hono<Env>();

  app.onError((error, context) => {
    if (error instanceof Refusal) {
      const { retryAfterMs } = error.more;
      if (typeof retryAfterMs === "number") context.header("retry-after", String(Math.ceil(retryAfterMs / 1000)));
      return context.json({ error: error.message, ...error.more }, error.status);
    }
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
  app.use(
    bodyLimit({
      maxSize: 16 * 1024 * 1024,
      onError: (context) => context.json({ error: "Файл слишком большой." }, 413),
    }),
  );
  app.get("/healthz", (context) => context.json({ ok: true }));

  authRoutes(app, service, (account) => welcome(service, account));
  pinRoutes(app, service);
  sessionRoutes(app, service);

  app.use("/api/*", requireAccount(service));
  for (const join of sections) join(app, service);

  app.all("/api/*", (context) => context.json({ error: "Такого адреса нет." }, 404));
  app.all("/auth/*", (context) => context.json({ error: "Такого адреса нет." }, 404));
  siteRoutes(app, service);
  return app;
}

if (process.argv[1]?.endsWith("server.ts")) {
  const service = openService(readSettings());
  const { port, site } = service.settings;
  const { fetch } = createServer(service);
  addSamples(service);
  forgetExpired(service);
  setInterval(forgetExpired, 3_600_000, service);
  const server = serve({ fetch, port, hostname: "127.0.0.1" }, (own) => {
    console.log(`QUILBA is ready: ${site || `http://app.localhost:${own.port}`}`);
  });
  server.on("error", (error: NodeJS.ErrnoException) => {
    const reason = { EADDRINUSE: "is taken by another program", EACCES: "needs more rights" }[error.code ?? ""];
    if (!reason) throw error;
    refuseStart(`Port ${port} ${reason}. Choose another one: PORT=${port === 8080 ? 8081 : 8080} npm start`);
  });
  const stop = () => {
    server.close();
    service.db.close();
    process.exit(0);
  };
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, stop);
}
