/*
 * Sets up a sample salon once and renews its bookable times on each call of openSampleHours. That
 * method first makes sure that the salon exists, then removes past times nobody booked, and then
 * adds those of the next ten days, all within one atomic step. Service ids come from positions in
 * the array, in both methods.
 */
import { insertRow, type Service } from "../service";

/** A sample salon with times that can be booked. Each start opens new ones. */

const salon = "sample-salon";
const branch = "sample-salon-centre";

const services = [
  { master: "sample-guzel", title: "Стрижка и укладка", duration: 60, price: 2200 },
  { master: "sample-guzel", title: "Окрашивание в один тон", duration: 120, price: 5400 },
  { master: "sample-olga", title: "Массаж лица, 40 минут", duration: 40, price: 2500 },
  { master: "sample-olga", title: "Уход за руками", duration: 45, price: 1500 },
];

const dayMs = 86_400_000;
const days = 10;
/** Hours in Kazan, which is three hours ahead of UTC. */
const hours = [10, 12, 15, 18];

function foundSalon(service: Service): void {
  const { one, run, now } = service;
  // An existing salon ends the method, so later changes to the services above don't reach it.
  if (one("select 1 from beauty_orgs where id = ?", salon)) return;
  const created = now();
  run(
    `insert or ignore into accounts (id, created, profile)
     select 'sample-guzel', @created, json_set(profile, '$.name', 'Гузель Ахметова', '$.bio', 'Стрижки и цвет: студия «Верба»')
     from accounts where id = 'sample-olga'`,
    { created },
  );
  insertRow(service, "beauty_orgs", { id: salon, title: "Студия «Верба»", owner: "sample-olga", created });
  insertRow(service, "beauty_branches", {
    id: branch,
    org: salon,
    title: "На Баумана",
    address: "Казань, ул. Баумана, 38",
  });
  insertRow(service, "beauty_members", { org: salon, account: "sample-guzel", role: "master", status: "accepted" });
  // Subtracting the place gives each service its own creation time, the first being the newest.
  for (const [place, { master, ...offered }] of services.entries())
    insertRow(service, "beauty_services", {
      id: `sample-service-${place + 1}`,
      owner: master,
      org: salon,
      branch,
      ...offered,
      created: created - place,
    });
}

export function openSampleHours(service: Service): void {
  const { one, run, atomic, now } = service;
  // The salon belongs to this account, and the second master's profile is copied from it.
  if (!one("select 1 from accounts where id = 'sample-olga'")) return;
  atomic(() => {
    foundSalon(service);
    run(
      `delete from beauty_slots where id like 'sample-hour-%' and start < ?
         and not exists (select 1 from beauty_visits where slot = beauty_slots.id)`,
      now(),
    );
    // Midnight in UTC, not in Kazan.
    const today = Math.floor(now() / dayMs) * dayMs;
    for (const [place, { master: owner, duration }] of services.entries())
      for (let day = 1; day <= days; day += 1)
        for (const hour of hours) {
          // some times are taken, as in a real salon
          if ((day + hour + place) % 3 === 0) continue;
          // The hour 10 in Kazan becomes 7:00 UTC. Days count from 1, so nothing opens for today.
          const start = today + day * dayMs + (hour - 3) * 3_600_000;
          // The start is part of the id, so another run on the same day meets its own ids, and "or
          // ignore" skips them.
          const id = `sample-hour-${place + 1}-${start}`;
          run(
            `insert or ignore into beauty_slots (id, owner, service, start, "end") values (?, ?, ?, ?, ?)`,
            id,
            owner,
            `sample-service-${place + 1}`,
            start,
            start + duration * 60_000,
          );
        }
  });
}
