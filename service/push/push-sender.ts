import { ECDH } from "node:crypto";
import { lookup } from "node:dns";
import { existsSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { Agent, request } from "node:https";
import { BlockList, isIP, type LookupFunction } from "node:net";
import { join } from "node:path";
import { generateRequestDetails, generateVAPIDKeys, type VapidKeys } from "web-push";
import operator from "../../operator.json";
import { isRecord } from "../../src/kit/records";
import { textOf } from "../body";
import { Refusal } from "../refusal";
import type { Settings } from "../settings";

/**
 * The address of a browser's push service, and the keys for encrypting pushes so that only this browser can read
 * them.
 */
export interface Subscription {
  endpoint: string;
  p256dh: string;
  auth: string;
}

/**
 * - accepted: the push service has it
 * - gone: this browser takes no more pushes
 * - later: nobody has it, another try may help
 * - failed: another try doesn't help, or would send it twice
 */
export type PushOutcome = "accepted" | "gone" | "later" | "failed";

const deadlineMs = 10_000;

/** The stored keys; null when there are none, or when a crash has left only a part of them. */
function readKeys(file: string): VapidKeys | null {
  if (!existsSync(file)) return null;
  const text = readFileSync(file, "utf8");
  try {
    const { publicKey, privateKey } = JSON.parse(text) as VapidKeys;
    return publicKey && privateKey ? { publicKey, privateKey } : null;
  } catch {
    return null;
  }
}

/**
 * The keys to which browsers bind their subscriptions. They are created when they are first needed and never change,
 * because other keys would end all subscriptions.
 */
export function pushKeys(data: string): VapidKeys {
  const file = join(data, "push-keys.json");
  const known = readKeys(file);
  if (known) return known;
  const keys = generateVAPIDKeys();
  // written to another file first, and completely: a crash in between must not leave a part of the keys
  writeFileSync(`${file}.new`, JSON.stringify(keys), { mode: 0o600, flush: true });
  renameSync(`${file}.new`, file);
  return keys;
}

const ownNetwork = new BlockList();
for (const [net, bits] of [
  ["0.0.0.0", 8],
  ["10.0.0.0", 8],
  ["100.64.0.0", 10],
  ["127.0.0.0", 8],
  ["169.254.0.0", 16],
  ["172.16.0.0", 12],
  ["192.168.0.0", 16],
  ["224.0.0.0", 3],
] as const)
  ownNetwork.addSubnet(net, bits);
const worldWide = new BlockList();
worldWide.addSubnet("2000::", 3, "ipv6");

/** Resolves only public addresses: the address comes from outside and must not lead into the local network. */
const lookupPublic: LookupFunction = (host, options, done) => {
  lookup(host, { ...options, all: true }, (error, found = []) => {
    const addresses = found.filter(({ address, family }) =>
      family === 6 ? worldWide.check(address, "ipv6") : !ownNetwork.check(address),
    );
    const [first] = addresses;
    if (!first) done(error ?? new Error(`${host} has no public address`), "");
    else if (options.all) done(null, addresses);
    else done(null, first.address, first.family);
  });
};

const publicAgent = new Agent({ lookup: lookupPublic });

/** Checks a subscription as browsers send it. */
export function readSubscription(value: unknown): Subscription {
  const refused = () => new Refusal(400, "Браузер передал неверный адрес уведомлений.");
  if (!isRecord(value) || !isRecord(value.keys)) throw refused();
  const endpoint = textOf(value.endpoint, 2000, refused);
  const p256dh = textOf(value.keys.p256dh, 100, refused);
  const auth = textOf(value.keys.auth, 100, refused);
  const url = URL.canParse(endpoint) ? new URL(endpoint) : null;
  // only names are allowed, because a bare IP address would bypass the check of where a name leads
  if (url?.protocol !== "https:" || isIP(url.hostname.replace(/[[\]]/g, ""))) throw refused();
  try {
    ECDH.convertKey(p256dh, "prime256v1", "base64url");
  } catch {
    throw refused();
  }
  const size = (key: string) => Buffer.from(key, "base64url").length;
  if (size(p256dh) !== 65 || size(auth) !== 16) throw refused();
  return { endpoint, p256dh, auth };
}

/** Encrypts a payload for the browser and gives it to the push service, which keeps it until `expires`. */
export async function sendPush(
  { data, pushCertificate }: Settings,
  { endpoint, p256dh, auth }: Subscription,
  payload: { expires: number },
  now: number,
): Promise<PushOutcome> {
  const { method, headers, body } = generateRequestDetails(
    { endpoint, keys: { p256dh, auth } },
    JSON.stringify(payload),
    {
      TTL: Math.max(0, Math.floor((payload.expires - now) / 1000)),
      vapidDetails: { subject: `mailto:${operator.supportMail}`, ...pushKeys(data) },
    },
  );
  const agent = pushCertificate ? new Agent({ ca: readFileSync(pushCertificate) }) : publicAgent;
  return new Promise((resolve) => {
    let isOut = false;
    const call = request(endpoint, { method, headers, agent, signal: AbortSignal.timeout(deadlineMs) }, (reply) => {
      reply.destroy();
      resolve(outcomeOf(reply.statusCode ?? 0));
    });
    call.on("finish", () => {
      isOut = true;
    });
    call.on("error", () => resolve(isOut ? "failed" : "later"));
    call.end(body);
  });
}

function outcomeOf(status: number): PushOutcome {
  if (status >= 200 && status < 300) return "accepted";
  if (status === 404 || status === 410) return "gone";
  return status === 429 || status >= 500 ? "later" : "failed";
}
