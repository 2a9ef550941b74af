import type { Context, Hono } from "hono";
import { readBody, textOf } from "../body";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";
import { office, readRoom, requireRole, roomsIn } from "./beauty-business";
import { countUnplaced, placeVisits } from "./beauty-times";

/**
 * The rooms in which services take place. A service that a salon has assigned to a master has one room, in its
 * branch. One from the price list has a room in each branch.
 */
export const tables = `
  create table if not exists crm_service_rooms (
    service text not null references crm_records (id) on delete cascade,
    branch text not null references beauty_branches (id) on delete cascade,
    room text,
    version integer not null,
    primary key (service, branch)
  ) without rowid;`;

interface ServiceRoom {
  org: string;
  branch: string;
  room: string | null;
  version: number;
  isInJournal: number;
}

const findServiceRoom = ({ one }: Service, service: string, branch: string): ServiceRoom | undefined =>
  one<ServiceRoom>(
    `select org, branch, room, room_version as version, 0 as isInJournal from beauty_services
       where id = @service and org is not null
     union all select crm_records.org, beauty_branches.id, room, coalesce(crm_service_rooms.version, 0), 1
       from crm_records join beauty_branches on beauty_branches.id = @branch and beauty_branches.org = crm_records.org
       left join crm_service_rooms on service = crm_records.id and crm_service_rooms.branch = beauty_branches.id
       where crm_records.id = @service and kind = 'catalog'`,
    { service, branch },
  );

/** The room for a new visit; null when the service has none or the room no longer exists. */
export function roomOf(service: Service, id: string, branch: string): string | null {
  const found = findServiceRoom(service, id, branch);
  return roomsIn(service, found?.org ?? "", branch).find((room) => room.id === found?.room)?.id ?? null;
}

export function routes(app: Hono<Env>, service: Service): void {
  const { run, atomic } = service;

  /**
   * Opens the setting for one service. Only the owner may change assigned services, while the whole office may
   * change the price list.
   */
  function openServiceRoom(account: string, { business, service: id, branch }: Record<string, unknown>) {
    const role = requireRole(service, business, account, office);
    const found = findServiceRoom(service, textOf(id, 100), textOf(branch, 100));
    if (!found || found.org !== business) throw new Refusal(404, "Услуга не найдена. Обновите страницу.");
    return { ...found, canEdit: role === "owner" || found.isInJournal === 1 };
  }

  const answerRoom = (context: Context<Env>) => {
    const query = context.req.query();
    const { org, branch, room, version, canEdit } = openServiceRoom(context.var.account, query);
    return context.json({
      mapping: { room: room ?? "", version },
      rooms: roomsIn(service, org, branch),
      futureUnassigned: countUnplaced(service, query.service ?? "", branch),
      canEdit,
    });
  };

  const changeRoom = async (context: Context<Env>) => {
    const form = await readBody(context);
    atomic(() => {
      const { org, branch, room, version, isInJournal, canEdit } = openServiceRoom(context.var.account, form);
      if (!canEdit) throw new Refusal(403, "Это может только владелец организации.");
      const id = textOf(form.service, 100);
      const next = readRoom(service, org, branch, form.room);
      // an equal value may come from a request whose answer was lost
      if (next !== room && version !== form.version)
        throw new Refusal(409, "Кабинет услуги уже изменён. Закройте окно и откройте его снова.");
      if (next !== room)
        run(
          isInJournal
            ? `insert into crm_service_rooms (service, branch, room, version) values (@id, @branch, @room, @version)
               on conflict do update set room = excluded.room, version = excluded.version`
            : "update beauty_services set room = @room, room_version = @version where id = @id and branch = @branch",
          { id, branch, room: next, version: version + 1 },
        );
      if (next) placeVisits(service, id, branch, next);
    });
    return context.json({ ok: true });
  };

  for (const path of ["/api/beauty-business/service-room", "/api/beauty-crm/service-room"]) {
    app.get(path, answerRoom);
    app.post(path, changeRoom);
  }

  app.get("/api/beauty-business/rooms", (context) => {
    const { business = "", branch = "" } = context.req.query();
    requireRole(service, business, context.var.account, office);
    return context.json({ rooms: roomsIn(service, business, branch) });
  });
}
