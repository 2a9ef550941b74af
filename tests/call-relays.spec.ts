/*
 * Connects two signed-in browser pages through two different relays and sends one word there and
 * back. The order is fixed: Анна's offer starts the call, Борис answers that offer, and only then
 * can Анна apply his answer. The connection and the channel stay on `window`, because several
 * separate scripts in the page need them.
 */
import type { Page } from "@playwright/test";
import type { CallConfig, CallDescription, CallRecord } from "../src/model/call-records";
import { expect, test } from "./relays";

/**
 * The request is made inside the page, so it carries the session of the account signed in there.
 */
const post = (page: Page, body: object) =>
  page.evaluate(async (text) => {
    const headers = { "content-type": "application/json" };
    return (await fetch("/api/calls", { method: "POST", headers, body: text })).json() as Promise<CallRecord>;
  }, JSON.stringify(body));

/** Creates a connection through this relay only, and returns its complete description. */
const describe = (page: Page, address: string, offer?: CallDescription) =>
  page.evaluate(
    async ([relay, remote]) => {
      const config = (await (await fetch("/api/calls/config")).json()) as CallConfig;
      // Keeps just the one relay given by `address`. Each device gets a different one, so the way
      // has to lead over both.
      const iceServers = config.iceServers.filter(({ urls }) => urls === `turn:${relay}?transport=udp`);
      const connection = new RTCPeerConnection({ iceServers, iceTransportPolicy: config.iceTransportPolicy });
      Object.assign(window, { connection });
      // Only the answering side receives this event. It sends each message back with "!" added,
      // which proves that both directions work.
      connection.ondatachannel = ({ channel }) => {
        channel.onmessage = ({ data }) => channel.send(`${data}!`);
      };
      // The caller must create its channel before the description is made; an offer without any
      // channel or track would have nothing to connect.
      if (remote) await connection.setRemoteDescription(remote);
      else Object.assign(window, { channel: connection.createDataChannel("talk") });
      await connection.setLocalDescription();
      // Waits until all candidates are gathered, since the description is handed over once and
      // none are sent afterwards.
      while (connection.iceGatheringState !== "complete") await new Promise((wait) => setTimeout(wait, 20));
      return connection.localDescription?.toJSON() as CallDescription;
    },
    [address, offer] as const,
  );

test("two devices reach each other over two relays, without a direct way", async ({ service, relays, browser }) => {
  const open = async (name: string) => {
    const context = await browser.newContext();
    const account = await service.signIn(context, name);
    const page = await context.newPage();
    await page.goto(`${service.address}/privacy.html`);
    return { account, page };
  };
  const [anna, boris] = [await open("Анна"), await open("Борис")];
  const [first, second] = relays.all;

  const offer = await describe(anna.page, first.address);
  const { id } = await post(anna.page, { action: "start", peer: boris.account, mode: "audio", offer });
  const answer = await describe(boris.page, second.address, offer);
  const { status } = await post(boris.page, { action: "accept", id, answer });
  expect(status).toBe("active");

  const echo = anna.page.evaluate(async (remote) => {
    const { connection, channel } = window as unknown as { connection: RTCPeerConnection; channel: RTCDataChannel };
    await connection.setRemoteDescription(remote);
    // Sending on a channel that isn't open yet throws an error, so the word waits for this event.
    await new Promise((open) => {
      channel.onopen = open;
    });
    channel.send("Привет");
    return new Promise((hear) => {
      channel.onmessage = ({ data }) => hear(data);
    });
  }, answer);
  expect(await echo).toBe("Привет!");
});
