import { createHmac } from "node:crypto";
import type { Hono } from "hono";
import type { CallConfig } from "../../src/model/call-records";
import type { Service } from "../service";
import type { Env } from "../session";

/**
 * How long the password for a relay is valid. A relay ends connections with an expired one, so it must outlast the
 * longest call.
 */
const entryMs = 24 * 3_600_000;

export function routes(app: Hono<Env>, { settings, now }: Service): void {
  app.get("/api/calls/config", (context) => {
    const { addresses, secret } = settings.relays ?? { addresses: [], secret: "" };
    const username = `${Math.floor((now() + entryMs) / 1000)}:${context.var.account}`;
    const credential = createHmac("sha1", secret).update(username).digest("base64");
    // all relays come first by UDP: a device that can't connect then tries another relay before it tries TCP
    const ways = ["udp", "tcp"].flatMap((transport) => addresses.map((at) => `turn:${at}?transport=${transport}`));
    return context.json({
      enabled: addresses.length > 0,
      iceServers: ways.map((urls) => ({ urls, username, credential })),
      iceTransportPolicy: "relay",
      presenceProtocol: 1,
      videoUpgradeProtocol: 1,
      iceRestartProtocol: 2,
    } satisfies CallConfig);
  });
}
