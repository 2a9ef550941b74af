import { createServer, type IncomingMessage, request } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout } from "node:timers/promises";
import type { TestService } from "./service";

type Fault = "lost answer" | "broken answer" | "no answer" | "no connection" | "outage" | "none";

export interface FaultyNetwork {
  /** The service, reached through this network. */
  address: string;
  /** "METHOD path" of everything that went through, in its order. */
  calls: string[];
  /**
   * What happens to the next call of "METHOD path". "lost answer": the service has done it, and nobody learns of it, but
   * a browser may send the same request once more by itself. It doesn't after a "broken answer", and waits with "no
   * answer". "outage": a 503, and nothing was done.
   */
  next(call: string, fault: Fault): void;
  /** The "METHOD path" that gets no connection at all until this changes. */
  closed: string | null;
  /** How long every call is on its way. */
  delayMs: number;
  /** Hears of every call when it sets off. */
  onCall: (call: IncomingMessage) => void;
  /** Every connection breaks, and none comes about for so long. */
  breakOff(ms: number): Promise<void>;
  /** Nothing of all this happens any more. */
  heal(): void;
  close(): Promise<void>;
}

export async function openFaultyNetwork(service: TestService): Promise<FaultyNetwork> {
  const faults: { call: string; fault: Fault }[] = [];
  const calls: string[] = [];
  let isBroken = false;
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
