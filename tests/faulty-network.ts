import { createServer, type IncomingMessage, request } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout } from "node:timers/promises";
import type { TestService } from "./service";

type Fault = "lost answer" | "broken answer" | "no answer" | "no connection" | "outage" | "none";

export interface FaultyNetwork {
  /** The address at which the service can be reached through this network. */
  address: string;
  /** All requests that got through, as "METHOD path" in their order. */
  calls: string[];
  /**
   * What happens to the next request of "METHOD path". "lost answer": the service handles the request, but its
   * answer is lost; a browser may repeat the request by itself. "broken answer": the same, but without that
   * repetition. "no answer": the browser keeps waiting. "outage": a 503, and nothing was done.
   */
  next(call: string, fault: Fault): void;
  /** Requests of this "METHOD path" get no connection until it is changed. */
  closed: string | null;
  /** How long every request is delayed. */
  delayMs: number;
  /** Lets every request wait until the returned function is called. */
  hold(): () => void;
  /** Called for every request when it begins. */
  onCall: (call: IncomingMessage) => void;
  /** Breaks all connections, and refuses new ones for this time. */
  breakOff(ms: number): Promise<void>;
  /** Ends all faults. */
  heal(): void;
  close(): Promise<void>;
}

export async function openFaultyNetwork(service: TestService): Promise<FaultyNetwork> {
  const faults: { call: string; fault: Fault }[] = [];
  const calls: string[] = [];
  let isBroken = false;
  let held = Promise.resolve();
  const server = createServer(async (incoming, outgoing) => {
    if (isBroken) return incoming.socket.destroy();
    const call = `${incoming.method} ${incoming.url?.split("?")[0]}`;
    calls.push(call);
    network.onCall(incoming);
    const index = faults.findIndex((one) => one.call === call);
    const fault = index < 0 ? null : faults.splice(index, 1)[0]?.fault;
    const cut = () => incoming.socket.destroy();
    if (fault === "no connection" || call === network.closed) return cut();
    if (fault === "outage") {
      outgoing.writeHead(503, { "content-type": "application/json" });
      return outgoing.end('{"error":"Сервис перезапускается."}');
    }
    if (network.delayMs > 0) await setTimeout(network.delayMs);
    await held;
    if (outgoing.destroyed) return undefined;
    const { method, url, headers } = incoming;
    const forward = request({ host: "127.0.0.1", port: service.port, method, path: url, headers }, (answer) => {
      if (fault === "lost answer") return answer.resume().on("end", cut);
      if (fault === "no answer") return answer.resume();
      if (fault === "broken answer") {
        outgoing.writeHead(answer.statusCode ?? 502, answer.headers);
        outgoing.flushHeaders();
        return answer.resume().on("end", () => setTimeout(50).then(cut));
      }
      outgoing.writeHead(answer.statusCode ?? 502, answer.headers);
      return answer.pipe(outgoing);
    });
    forward.on("error", cut);
    return incoming.pipe(forward);
  });
  await new Promise<void>((ready) => server.listen(0, "127.0.0.1", ready));
  const network: FaultyNetwork = {
    closed: null,
    delayMs: 0,
    onCall: () => undefined,
    address: `http://app.localhost:${(server.address() as AddressInfo).port}`,
    calls,
    next: (call, fault) => void faults.push({ call, fault }),
    hold() {
      let release = () => {};
      held = new Promise((resolve) => {
        release = resolve;
      });
      return release;
    },
    async breakOff(ms) {
      isBroken = true;
      server.closeAllConnections();
      await setTimeout(ms);
      isBroken = false;
    },
    heal() {
      faults.length = 0;
      network.closed = null;
      network.delayMs = 0;
    },
    async close() {
      server.closeAllConnections();
      await new Promise((done) => server.close(done));
    },
  };
  return network;
}
