/*
 * Checks the `more` and `features` screens against an `api` made by each test, so the test decides
 * when an answer comes.
 */
import { expect, test } from "vitest";
import { testApp, testState } from "../app/app-testing";
import { createLifetime } from "../kit/lifetime";
import { openSection } from "./information";

test("who was an adult a moment ago finds no tile that moves the others when the answer comes", async () => {
  const main = document.createElement("main");
  const answers: unknown[] = [{ age: 30 }];
  // The only answer is taken out by the first `account-details` request. Later requests get a
  // promise that never settles, so a tile shown after that must come from what the section
  // remembers.
  const api = async (path: string) => (path === "account-details" && answers.shift()) || new Promise(() => undefined);
  const state = testState("anna");
  const { more } = openSection(testApp({ state, main, api })).screens;
  const isShown = () => main.querySelector<HTMLElement>("[data-route=dating]")?.hidden === false;

  const visit = createLifetime();
  more(visit);
  expect(isShown()).toBe(false);
  await expect.poll(isShown).toBe(true);
  visit.end();
  // The same `more` is called again, because the remembered answer lives in that one `openSection`
  // call. The check follows without waiting.
  more(createLifetime());
  expect(isShown()).toBe(true);
  // another account has to wait for its own answer
  state.me = { id: "boris", profile: null };
  more(createLifetime());
  expect(isShown()).toBe(false);
});

test("without a network only the state of the connections is missing, and it comes with the network", async () => {
  const main = document.createElement("main");
  let isOffline = true;
  const api = async () => {
    if (isOffline) throw new Error("Нет сети");
    return { push: true };
  };
  openSection(testApp({ main, api })).screens.features(createLifetime());
  const connections = () => main.querySelector(".cards")?.textContent;
  await expect.poll(connections).toContain("Что подключено, видно только при связи с сервером.");
  expect(main.querySelector('[href="/launch-plan.html"]')).not.toBeNull();
  isOffline = false;
  // The event alone must start the new request, since nothing clicks the retry button.
  window.dispatchEvent(new Event("quilba-online"));
  await expect.poll(connections).toContain("Сервер уведомлений подключён.");
});
