import { type Context, Hono, type MiddlewareHandler, type Next } from "hono";
import { largestUpload } from "../src/model/largest-files";
import { readBodies } from "./arriving-bodies";
import { isDiskFull, prepareTables } from "./database";
import { lightReplies } from "./light-replies";
import { Refusal } from "./refusal";
import type { Service } from "./service";
import * as serviceSections from "./service-sections";
import { type Env, requireAccount } from "./session";
import { siteRoutes } from "./site";
import { countReplies } from "./statistics/event-counts";
import { withRests } from "./turns";

/**
 * Refuses writes that come from a page of another site. With the user's cookie it could sign them out or into
 * another account. Browsers send the cookie also from other ports of the same host, so those count as other sites,
 * too.
 */
function refuseForeignPages({ settings }: Service): MiddlewareHandler {
  function isForeign({ req }: Context): boolean {
    const from = req.header("sec-fetch-site");
    if (from) return from !== "same-origin" && from !== "none";
    const origin = req.header("origin");
    // the native shell and scripts send neither header
    if (!origin) return false;
    if (settings.site) return origin !== new URL(settings.site).origin;
    return origin.replace(/^https?:\/\//, "") !== req.header("host");
  }

  return async (context, next) => {
    const isRead = ["GET", "HEAD", "OPTIONS"].includes(context.req.method);
    if (!isRead && isForeign(context)) throw new Refusal(403, "Запрос пришёл с чужой страницы.");
    await next();
  };
}

const kilobyte = 1024;
const tooLarge = "Запрос слишком большой.";
const filePaths = ["/api/upload", "/api/upload-staging/chunk", "/api/avatar"];

/** What a module of the service can export. All parts are optional. */
interface Section {
  /** The tables for a new database. A change of existing tables also needs a step in `steps.ts`. */
  tables?: string;
  /** Triggers that use tables of other modules. They are created after all tables. */
  triggers?: string;
  /** Paths under `/api/` require a signed-in account. */
  routes?(app: Hono<Env>, service: Service): void;
  /** Cleans up at the start and then every hour. */
  hourly?(service: Service): void;
  /** Runs after all `hourly` functions, for data that these have released. */
  afterHourly?(service: Service): void;
}

const sections: Section[] = Object.values(serviceSections);

/** The whole service as one request handler. */
export function createServer(service: Service): Hono<Env> {
  prepareTables(
    service.db,
    [...sections.map(({ tables }) => tables), ...sections.map(({ triggers }) => triggers)].join("\n"),
  );
  const app = new Hono<Env>();

  app.onError((error, context) => {
    if (error instanceof Refusal) {
      const { retryAfterMs } = error.more;
      if (typeof retryAfterMs === "number") context.header("retry-after", String(Math.ceil(retryAfterMs / 1000)));
      return context.json({ error: error.message, ...error.more }, error.status);
    }
    reportFailure(error);
    const reason = isDiskFull(error) ? "На сервере нет места для новых данных." : "Ошибка сервера.";
    return context.json({ error: `${reason} Повторите позже.` }, 500);
  });
  app.use(countReplies(service));
  // the forms of the sign-in are read before anybody is known
  app.use("/auth/*", readBodies({ mostBytes: 64 * kilobyte, refusal: tooLarge, mostArriving: 200 }));
  app.use(refuseForeignPages(service));
  app.use("/api/*", lightReplies());
  app.use("/api/*", async (context, next) => {
    await next();
    context.res.headers.set("cache-control", context.res.headers.get("cache-control") ?? "no-store");
  });
  app.use("/auth/*", async (context, next) => {
    await next();
    context.res.headers.set("cache-control", "no-store");
  });
  app.get("/healthz", (context) => context.json({ ok: true }));

  // nothing of a body is read before the account is known
  app.use("/api/*", requireAccount(service));
  const senderOf = ({ var: { account } }: Context<Env>) => account;
  const forms = readBodies({ mostBytes: kilobyte ** 2, refusal: tooLarge, mostArriving: 20, senderOf });
  const files = readBodies({
    // a little more, so that the route can say what it takes
    mostBytes: largestUpload + kilobyte ** 2,
    refusal: "Файл слишком большой.",
    mostArriving: 8,
    senderOf,
  });
  app.use("/api/*", (context, next) => (filePaths.includes(context.req.path) ? files : forms)(context, next));
  app.use(
    "/api/*",
    withRests(async (_: Context<Env>, next: Next) => next(), senderOf),
  );
  for (const { routes } of sections) routes?.(app, service);

  app.all("/api/*", (context) => context.json({ error: "Такого адреса нет." }, 404));
  app.all("/auth/*", (context) => context.json({ error: "Такого адреса нет." }, 404));
  siteRoutes(app, service);
  return app;
}

export function reportFailure(error: unknown): void {
  console.error(isDiskFull(error) ? "The disk is full: nothing can be saved until it has room again." : error);
}

/** Does each of the jobs. When one fails, for example on a full disk, the service continues, and people can read. */
export function runJobs(service: Service, jobs: readonly (((service: Service) => void) | undefined)[]): void {
  for (const job of jobs) {
    try {
      job?.(service);
    } catch (error) {
      reportFailure(error);
    }
  }
}

export const runHourly = (service: Service): void =>
  runJobs(service, [...sections.map(({ hourly }) => hourly), ...sections.map(({ afterHourly }) => afterHourly)]);
