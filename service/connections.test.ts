/*
 * Runs the server of listen on a free port with room for three idle connections and talks to it
 * over raw sockets, so that a test decides which connection carries a request and sees when it
 * closes. Each test gets its own server. The small app has a route that marks its connection as a
 * member's, one that waits for finish, and a plain one.
 */
import { once } from "node:events";
import type { Server } from "node:http";
import { type AddressInfo, connect, type Socket } from "node:net";
import { setTimeout } from "node:timers/promises";
import { Hono } from "hono";
import { afterEach, beforeEach, expect, test } from "vitest";
import { sendingMs } from "../src/kit/deadline";
import { largestUpload } from "../src/model/largest-files";
import { keepConnection, listen } from "./connections";

let server: Server;
let sockets: Socket[];
/** Ends the answers to /slow. */
let finish: () => void;
/**
 * Counted before the route runs, so requests that the server drops earlier don't appear here.
 */
let answered: number;

beforeEach(async () => {
  sockets = [];
  answered = 0;
  const slow = new Promise<void>((done) => {
    finish = done;
  });
  const app = new Hono();
  app.use(async (_, next) => {
    answered += 1;
    await next();
  });
  app.get("/member", (context) => {
    keepConnection(context);
    return context.text("ok");
  });
  app.get("/slow", async (context) => {
    await slow;
    return context.text("ok");
  });
  app.get("/", (context) => context.text("ok"));
  await new Promise<void>((ready) => {
    server = listen({ fetch: app.fetch, port: 0, mostIdle: 3 }, ready);
  });
});

afterEach(() => {
  // Closing the server alone would leave busy connections open.
  for (const socket of sockets) socket.destroy();
  server.close();
});

async function open(): Promise<Socket> {
  const socket = connect((server.address() as AddressInfo).port, "127.0.0.1");
  // A reset by the server emits an error, which would be thrown if nobody listened for it.
  socket.on("error", () => {});
  sockets.push(socket);
  await once(socket, "connect");
  return socket;
}

/** Also a connection that was reset counts as closed. */
const untilClosed = (socket: Socket) => new Promise((closed) => socket.resume().once("close", closed));

const send = (socket: Socket, path: string, times = 1) =>
  socket.write(`GET ${path} HTTP/1.1\r\nhost: app.localhost\r\n\r\n`.repeat(times));

async function ask(socket: Socket, path: string): Promise<string> {
  send(socket, path);
  const [answer] = await once(socket, "data");
  // The status code: in "HTTP/1.1 200 OK" it takes the characters 9 to 11.
  return String(answer).slice(9, 12);
}

test("of the idle connections without a session only the newest stay open", async () => {
  const member = await open();
  expect(await ask(member, "/member")).toBe("200");
  const waiting = await open();
  send(waiting, "/slow");
  // Four idle strangers are one more than mostIdle allows. The member isn't counted, and the
  // waiting connection has an open request, so the oldest of these four has to go.
  const [silent, asking, ...newer] = [await open(), await open(), await open(), await open()];
  const isClosed = untilClosed(silent);
  expect(await ask(asking, "/")).toBe("200");
  await isClosed;

  for (const socket of [member, asking, ...newer]) expect(await ask(socket, "/member")).toBe("200");
  finish();
  expect(String((await once(waiting, "data"))[0])).toContain("200 OK");
});

test("whoever sends requests without waiting for the answers is cut off", async () => {
  const flood = await open();
  const isClosed = untilClosed(flood);
  send(flood, "/", 5000);
  await isClosed;
  await setTimeout(50);
  // The server allows 10 unanswered requests on a connection. The pause gives later ones the time
  // to show up here, if they were still answered.
  expect(answered).toBeLessThan(20);
  expect(await ask(await open(), "/")).toBe("200");
});

test("a refused body is read to its end, and its connection goes on; of many that never end none stays", async () => {
  const refuse = async (sent: number) => {
    const socket = await open();
    socket.write(`POST / HTTP/1.1\r\nhost: app.localhost\r\ncontent-length: 2000000\r\n\r\n`);
    // The head announces 2,000,000 bytes. With all of them sent the connection can go on; with
    // 1,000,000 the server waits for a rest that never comes.
    socket.write(Buffer.alloc(sent));
    expect(String((await once(socket, "data"))[0])).toContain("404");
    return socket;
  };
  expect(await ask(await refuse(2_000_000), "/")).toBe("200");
  const endless = await Promise.all(Array.from({ length: 10 }, () => refuse(1_000_000)));
  // A socket that is already destroyed may have emitted its close, and waiting for another would
  // never end.
  await Promise.all(endless.map((socket) => socket.destroyed || untilClosed(socket)));
  await setTimeout(50);
  expect(await ask(await refuse(2_000_000), "/")).toBe("200");
});

test("a page that still sends its file isn't cut off", () => {
  expect(server.requestTimeout).toBeGreaterThan(sendingMs(largestUpload));
  // a silent stranger is
  expect(server.headersTimeout).toBeLessThanOrEqual(60_000);
});
