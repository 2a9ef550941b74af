import { existsSync, readdirSync, readFileSync } from "node:fs";
import { basename, join, relative, resolve } from "node:path";
import { expect, test } from "vitest";

/** The folders of the messenger in their order: each may import only from earlier ones. */
const messenger = ["chats", "messages", "composer", "chat-menu", "thread", "inbox"];

/** Imports go only downwards, so that a change affects what is above it and never what is below. */
const sections = [
  ...messenger,
  "account",
  "beauty",
  "calendar",
  "calls",
  "contacts",
  "dating",
  "games",
  "groups",
  "information",
  "install",
  "market",
  "notes",
  "notify",
  "sign-in",
  "site",
  "sounds",
  "statistics",
  "stories",
  "tools",
];
const floors = [
  ["kit"],
  ["model"],
  ["store", "worker", "push"],
  ["outbox", "offline", "large-files"],
  ["app"],
  ["forms"],
  ["frame"],
  ["media", "territory"],
  sections,
  ["shell"],
];

/** The JSON client loads these on demand, only in a review build and in the Android shell. */
const exceptions = ["offline/review-requests", "offline/native-requests"];

/** These modules put the pages and the worker together, so nothing may import them. */
const roofs = ["shell/live", "worker/sw", "contacts/contacts", "beauty/beauty-specialist", "tools/interactive"];

const source = resolve("src");
const everything = readdirSync(source, { recursive: true, encoding: "utf8" });
const modulesIn = (root: string) =>
  readdirSync(root, { recursive: true, encoding: "utf8" }).filter(
    (file) => file.endsWith(".ts") && !/\.(test|d)\.ts$/.test(file),
  );
const files = modulesIn(source);
const textOf = (file: string) => readFileSync(join(source, file), "utf8");

const importPattern = /^(?:import|export) (type )?[^;]*?from "(\..+?)"|import\("(\..+?)"\)/gm;

const importsOf = (root: string) =>
  modulesIn(root).flatMap((file) =>
    [...readFileSync(join(root, file), "utf8").matchAll(importPattern)].map(([, isType, fixed, onDemand]) => ({
      isType: isType !== undefined,
      from: file.replace(/\.ts$/, ""),
      to: relative(root, resolve(root, file, "..", fixed ?? onDemand ?? "")),
    })),
  );
const imports = importsOf(source);

const room = (path: string) => path.split("/")[0] ?? "";
const floor = (path: string) => floors.findIndex((rooms) => rooms.includes(room(path)));

test("every room has a floor", () => {
  expect([...new Set(files.map(room))].filter((name) => name !== "pages" && floor(name) < 0)).toEqual([]);
});

test("imports go down", () => {
  const up = imports.filter(
    ({ from, to }) => floor(to) > floor(from) && !exceptions.includes(to) && !roofs.includes(from),
  );
  expect(up).toEqual([]);
});

test("the rooms of the messenger stand on each other", () => {
  const up = imports.filter(
    ({ from, to }) => messenger.includes(room(from)) && messenger.indexOf(room(to)) > messenger.indexOf(room(from)),
  );
  expect(up).toEqual([]);
});

test("nothing needs what puts the house together", () => {
  const users = imports.filter(({ to }) => roofs.includes(to)).map(({ from }) => from);
  expect(users).toEqual(["shell/startup"]);
});

test("a section takes from another one only what draws nothing", () => {
  const drawing = new Set(imports.filter(({ to }) => to === "kit/html").map(({ from }) => from));
  const house = (path: string) => (messenger.includes(room(path)) ? "messenger" : room(path));
  const isSection = (path: string) => sections.includes(room(path));
  const foreign = imports.filter(
    // types don't exist at run time, so they don't count
    ({ from, to, isType }) => !isType && isSection(from) && isSection(to) && house(from) !== house(to),
  );
  expect(foreign.filter(({ from, to }) => drawing.has(to) && !roofs.includes(from))).toEqual([]);
});

/** The rooms of the service share one database, so they have no floors. */
const service = resolve("service");
const serviceImports = importsOf(service).filter(({ isType }) => !isType);

test("no module of the service needs itself by way of others", () => {
  let circles = serviceImports;
  for (let count = Number.NaN; count !== circles.length; ) {
    count = circles.length;
    const starts = new Set(circles.map(({ from }) => from));
    const ends = new Set(circles.map(({ to }) => to));
    circles = circles.filter(({ from, to }) => starts.has(to) && ends.has(from));
  }
  expect(circles).toEqual([]);
});

test("what all rooms of the service use needs none of them", () => {
  const together = ["running", "server", "service-sections"];
  // the database calls it for each profile that changes
  const called = "contacts/searched-people";
  const isInRoom = (path: string) => path.includes("/") && !path.startsWith("..");
  const up = serviceImports.filter(
    ({ from, to }) => !isInRoom(from) && isInRoom(to) && !together.includes(from) && to !== called,
  );
  expect(up).toEqual([]);
});

test("what the READMEs and docs name is there", () => {
  const code = [source, service]
    .flatMap((root) => modulesIn(root).map((file) => `${file}\n${readFileSync(join(root, file), "utf8")}`))
    .join("\n");
  const pages = [
    join(service, "README.md"),
    ...everything.filter((file) => file.endsWith("README.md")).map((file) => join(source, file)),
    ...readdirSync("docs").map((file) => join("docs", file)),
  ];
  const names = pages
    .flatMap((page) => [...readFileSync(page, "utf8").matchAll(/`([a-z]+(?:[-/][a-z0-9]+)+)`/g)])
    .map(([, name = ""]) => name);
  const isThere = (name: string) => code.includes(name.includes("/") ? `${name}.ts` : name);
  expect(names.filter((name) => !isThere(name) && !existsSync(name))).toEqual([]);
});

test("the app's own events are listed with their occasions", () => {
  const listed = textOf("app/window.d.ts");
  // `listen` and `announce` know the names by their types, but the browser's own functions and plain lists take any text
  const places = files.flatMap((file) => textOf(file).match(/EventListener\(\s*"[^"]+"|\[[^\][]+\]/g) ?? []);
  const names = places.flatMap((place) => place.match(/"quilba-[\w-]+"/g) ?? []);
  expect(names.filter((name) => !listed.includes(`${name}: `))).toEqual([]);
});

test("who looks for a helper finds it in the README of the kit", () => {
  const helpers = files.filter((file) => room(file) === "kit").map((file) => basename(file, ".ts"));
  const named = [...textOf("kit/README.md").matchAll(/`(.+?)`/g)].map(([, name = ""]) => name);
  // one that has moved to another room isn't there any more
  expect(new Set(named)).toEqual(new Set(helpers));
});

test("each room with more than ten modules says what begins where", () => {
  const isLarge = (name: string) => files.filter((file) => room(file) === name).length > 10;
  const large = [...new Set(files.map(room))].filter(isLarge);
  expect(large.filter((name) => !everything.includes(`${name}/README.md`))).toEqual([]);
});
