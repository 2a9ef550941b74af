/*
 * Tests the cards of masters and the suggestions on the waiting list through the HTTP routes. Each
 * test opens its own service, with people who act as separate browsers. The second test writes its
 * salon and services directly into the tables, which gives it fixed ids to compare.
 */
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { insertRow } from "../service";
import { openTestService, type TestBrowser } from "../test-service";

const photo = `data:image/jpeg;base64,${readFileSync("service/samples/lake.jpg").toString("base64")}`;

test("a master's card has what he has written, and its photo goes when he takes it away", async () => {
  const { service, person } = openTestService();
  const [vera, anna] = [person("Вера"), person("Анна")];
  await vera.post("/api/beauty/services", { id: "cut", title: "Стрижка", duration: 60, price: 1500 });
  // Returns the body for successes and refusals alike, so a refusal is recognised by its `error`.
  const save = async (card: object) => (await vera.post("/api/beauty/card", card)).body;
  const seen = async () => (await anna.get("/api/beauty/services")).body[0];
  // A master who has saved nothing gets empty strings, not a 404 or null.
  expect((await vera.get("/api/beauty/card")).body).toEqual({ photo: "", address: "", phone: "", email: "" });

  const card = { address: "Казань, Баумана, 38", phone: "8 927 000-11-22", email: "vera@example.ru", photo };
  const saved = await save(card);
  // The number was typed with the domestic 8, which the saved card replaces with +7.
  expect(saved).toMatchObject({ phone: "+79270001122", photo: expect.stringMatching(/^\/api\/files\//) });
  expect(await seen()).toMatchObject({ address: card.address, phone: "+79270001122", photo: saved.photo });
  expect((await anna.fetch(saved.photo)).status).toBe(200);
  // sending the photo's address back keeps the photo
  expect((await save({ ...card, photo: saved.photo, phone: "" })).photo).toBe(saved.photo);
  // Each case spoils one field of a card that is otherwise accepted, so the expected text can only
  // come from that field.
  for (const [wrong, reason] of [
    [{ phone: "12" }, "Проверьте номер телефона."],
    [{ email: "вера" }, "Проверьте адрес почты."],
    [{ photo: "/api/files/other" }, "Фото недоступно. Выберите его ещё раз."],
  ] as const)
    expect(await save({ ...card, ...wrong })).toMatchObject({ error: reason });

  // An empty photo takes it off the card. The file then answers 404 at once, while its id waits in
  // `unused_files`.
  await save({ ...card, photo: "" });
  expect(await seen()).not.toHaveProperty("photo");
  expect((await anna.fetch(saved.photo)).status).toBe(404);
  expect(service.all("select id from unused_files")).toHaveLength(1);
});

test("who finds no free hour is shown the same service of others, in the same town", async () => {
  const { service, person } = openTestService();
  const [vera, guzel, pavel, anna] = ["Вера", "Гузель", "Павел", "Анна"].map(person) as TestBrowser[];
  // Pavel is moved to another town, so his haircut differs from the suitable ones by its place.
  service.run("update accounts set profile = json_set(profile, '$.city', 'Омск') where id = ?", pavel?.account);
  insertRow(service, "beauty_orgs", { id: "salon", title: "Верба", owner: vera?.account, created: 1 });
  // "best" shares both main words with "cut", while "near" and "own" share one. "nails" shares
  // none, and "mine" belongs to Anna, who is asking.
  const offered = [
    ["cut", vera, "Стрижка и укладка", "salon"],
    ["men", vera, "Мужская стрижка", "salon"],
    ["own", vera, "Стрижка на дому", null],
    ["near", guzel, "Женская стрижка", null],
    ["best", guzel, "Укладка и стрижка", null],
    ["nails", guzel, "Маникюр", null],
    ["far", pavel, "Стрижка", null],
    ["mine", anna, "Стрижка", null],
  ] as const;
  for (const [id, master, title, org] of offered)
    insertRow(service, "beauty_services", {
      id,
      owner: master?.account,
      title,
      org,
      duration: 60,
      price: 1,
      created: 1,
    });
  const options = async (id: string) => (await anna?.get(`/api/beauty/waitlist/options?service=${id}`))?.body;
  const { title, services } = await options("cut");
  // The order counts too: the title with both words comes first.
  expect([title, services.map(({ id }: { id: string }) => id)]).toEqual(["Стрижка и укладка", ["best", "near", "own"]]);
  expect(await options("none")).toEqual({ error: "Услуга не найдена. Вернитесь в каталог." });
});
