import { serve } from "@hono/node-server";
import { Hono } from "hono";
import { bodyLimit } from "hono/body-limit";
import { faultOf, prepareTables } from "./database";
import { countReplies } from "./event-counts";
import { refuseForeignPages } from "./foreign-pages";
import { lightReplies } from "./light-replies";
import { sendNews } from "./push";
import { Refusal } from "./refusal";
import { publishSampleStatuses } from "./sample-statuses";
import { addSamples } from "./samples";
import { openService, type Service } from "./service";
import * as serviceSections from "./service-sections";
import { type Env, requireAccount } from "./session";
import { readSettings, refuseStart } from "./settings";
import { siteRoutes } from "./site";
import { unbuiltRoutes } from "./unbuilt";

/** What a file of the service exports to take part in it, each as far as it has that. */
interface Section {
  /** Its tables as a new database gets them. To change one that people have already takes a step in `steps.ts` too. */
  tables?: string;
  /** Paths under `/api/` are only reached by who is signed in. */
  routes?(app: Hono<Env>, service: Service): void;
  /** What it clears away, at the start and every hour. */
  hourly?(service: Service): void;
}

const sections: Section[] = Object.values(serviceSections);

/** The whole service as one request handler. */
export function createServer(service: Service): Hono<Env> {
  prepareTables(service.db, sections.map(({ tables }) => tables).join("\n"));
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
  app.use(countReplies(service));
  app.use(refuseForeignPages(service));
  app.use("/api/*", lightReplies);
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

  app.use("/api/*", requireAccount(service));
  for (const { routes } of sections) routes?.(app, service);
  unbuiltRoutes(app);

  app.all("/api/*", (context) => context.json({ error: "Такого адреса нет." }, 404));
  app.all("/auth/*", (context) => context.json({ error: "Такого адреса нет." }, 404));
  siteRoutes(app, service);
  return app;
}

export function runHourly(service: Service): void {
  for (const { hourly } of sections) {
    try {
      hourly?.(service);
    } catch (error) {
      // a full disk, say: the service goes on, and the next hour tries again
      console.error(error);
    }
  }
}

if (process.argv[1]?.endsWith("server.ts")) {
  const settings = readSettings();
  const { port, site, data } = settings;
  const fault = faultOf(data);
  if (fault) {
    const advice = "Put a good copy there, or choose another folder: DATA=/path/to/data npm start";
    refuseStart(`The service can't use the database in ${data}: ${fault}. ${advice}`);
  }
  const service = openService(settings);
  const { fetch } = createServer(service);
  addSamples(service);
  publishSampleStatuses(service);
  runHourly(service);
  setInterval(runHourly, 3_600_000, service);
  // a push service that doesn't answer holds up no other; but many at once would leave no time for anything else
  let sendings = 0;
  setInterval(async () => {
    if (sendings >= 4) return;
    sendings += 1;
    await sendNews(service).catch(console.error);
    sendings -= 1;
  }, 1000);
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
