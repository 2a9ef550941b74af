import { createServer, type IncomingMessage, type Server } from "node:http";
import type { Socket } from "node:net";
import { getRequestListener, type HttpBindings } from "@hono/node-server";
import type { Context } from "hono";
import { inTurns } from "./turns";

/** Connections on which somebody has shown a session. */
const members = new WeakSet<Socket>();

/** Keeps the connection of this request open, because it belongs to a member, or to a proxy that members use. */
export function keepConnection({ env }: Context): void {
  const { incoming }: Partial<HttpBindings> = env ?? {};
  if (incoming) members.add(incoming.socket);
}

/** Whether the body has arrived whole. Read after the connection has broken, it would look like an empty one. */
export function isWhole({ env }: Context): boolean {
  const { incoming }: Partial<HttpBindings> = env ?? {};
  return incoming?.complete ?? true;
}

/** Browsers and proxies wait for the answer before they use a connection again. */
const mostUnanswered = 10;

/** How many refused bodies are read to their end at the same time, and for how long. */
const mostDiscarded = 4;
const discardMs = 500;
let discarded = 0;

/**
 * Reads what is still on its way of a refused body, because a browser looks at the answer only when it has sent
 * everything. When strangers send many of them, the others are cut off: to read them all would fill the memory.
 */
function discardRest(incoming: IncomingMessage): void {
  const { socket } = incoming;
  if (discarded >= mostDiscarded) {
    socket.destroySoon();
    return;
  }
  discarded += 1;
  const timer = setTimeout(() => socket.destroySoon(), discardMs);
  const end = () => {
    clearTimeout(timer);
    discarded -= 1;
    incoming.off("end", end);
    socket.off("close", end);
  };
  // an answered request doesn't hear that its connection has closed
  incoming.once("end", end);
  socket.once("close", end);
  incoming.resume();
}

export interface Listening {
  fetch: Parameters<typeof getRequestListener>[0];
  port: number;
  /** How many connections without a session can wait for their next request. Each takes up to 20 KB. */
  mostIdle?: number;
}

/**
 * Answers requests on this machine. Strangers can't fill the memory with connections: when there are too many, the one
 * that has been idle for longest is closed, and its browser opens a new one when it needs it.
 */
export function listen({ fetch, port, mostIdle = 1000 }: Listening, onReady: () => void): Server {
  /** In the order in which they became idle. */
  const idle = new Set<Socket>();
  const unanswered = new WeakMap<Socket, number>();
  const hostname = "127.0.0.1";
  const answer = inTurns(
    getRequestListener(fetch, { hostname, autoCleanupIncoming: false }),
    ({ socket }) => unanswered.get(socket) === Number.POSITIVE_INFINITY,
  );

  function rest(socket: Socket): void {
    if (socket.destroyed || members.has(socket)) return;
    idle.add(socket);
    const [oldest] = idle;
    if (idle.size > mostIdle) oldest?.destroy();
  }

  const times = {
    // browsers close an idle connection after five minutes at most. When the service closes it first, a request that is
    // on its way gets lost
    keepAliveTimeout: 360_000,
    // the largest file needs 17 minutes on the slowest line that pages allow for
    requestTimeout: 1_200_000,
  };
  const server = createServer(times, async (incoming, outgoing) => {
    const { socket } = incoming;
    const before = unanswered.get(socket) ?? 0;
    if (before >= mostUnanswered) {
      // what it has already sent isn't answered either
      unanswered.set(socket, Number.POSITIVE_INFINITY);
      socket.destroy();
      return;
    }
    unanswered.set(socket, before + 1);
    idle.delete(socket);
    await answer(incoming, outgoing);
    if (!incoming.complete) discardRest(incoming);
    const left = (unanswered.get(socket) ?? 1) - 1;
    unanswered.set(socket, left);
    if (left === 0) rest(socket);
  });
  server.on("connection", (socket) => {
    socket.once("close", () => idle.delete(socket));
    rest(socket);
  });
  return server.listen(port, hostname, onReady);
}
