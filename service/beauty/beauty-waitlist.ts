import type { Hono } from "hono";
import { textOf } from "../../src/kit/records";
import { fold } from "../matches";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";
import { findServices } from "./beauty-catalog";

/** There is no waiting list yet. Somebody who finds no free time is shown others who offer the same. */

/** The stems of the words in a title, by which "Мужская стрижка" and "Стрижка и укладка" are related. */
const stems = (title: string): string[] =>
  fold(title)
    .split(/[^\p{L}]+/u)
    .filter((word) => word.length > 3)
    .map((word) => word.slice(0, 5));

export function routes(app: Hono<Env>, service: Service): void {
  app.get("/api/beauty/waitlist/options", (context) => {
    const { account } = context.var;
    const wanted = context.req.query("service") ?? "";
    const [offered] = findServices(service, account, {}, ({ id }) => id === wanted);
    const seller = service.one<{ org: string | null }>("select org from beauty_services where id = ?", wanted);
    if (!offered || !seller) throw new Refusal(404, "Услуга не найдена. Вернитесь в каталог.");
    const { title, owner } = offered;
    const place = { country: textOf(offered.country), city: textOf(offered.city) };
    const own = stems(title);
    const shared = (other: string) => stems(other).filter((stem) => own.includes(stem)).length;
    const services = findServices(service, account, place, (other) => {
      const isSameSeller = seller.org ? other.org === seller.org : other.owner === owner && !other.org;
      return !isSameSeller && other.owner !== account && shared(other.title) > 0;
    });
    services.sort((a, b) => shared(b.title) - shared(a.title));
    return context.json({ title, services: services.slice(0, 100) });
  });
}
