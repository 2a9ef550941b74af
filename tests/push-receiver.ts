import { execFileSync } from "node:child_process";
import { createDecipheriv, createECDH, createPublicKey, hkdfSync, randomBytes, randomUUID, verify } from "node:crypto";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import type { IncomingMessage } from "node:http";
import { createServer, type Server } from "node:https";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** What a browser reveals about its subscription. */
export interface Subscription {
  endpoint: string;
  expirationTime: null;
  keys: { p256dh: string; auth: string };
}

export interface Push {
  endpoint: string;
  payload: Record<string, unknown>;
  /** How long the push service keeps the push while the browser is offline. */
  ttlSeconds: number;
}

interface Subscriber {
  /** The sender's key that the browser has named. */
  serverKey: string;
  decrypt(body: Buffer): string;
  deliver(payload: string): unknown;
}

/** The keys of one subscription, and the function that decrypts its pushes (RFC 8188 and 8291). */
function createKeys() {
  const pair = createECDH("prime256v1");
  const own = pair.generateKeys();
  const auth = randomBytes(16);

  function decrypt(body: Buffer): string {
    const salt = body.subarray(0, 16);
    const sender = body.subarray(21, 21 + body.readUInt8(20));
    const sealed = body.subarray(21 + sender.length);
    const derive = (key: Buffer, by: Buffer, info: Buffer, length: number) =>
      Buffer.from(hkdfSync("sha256", key, by, info, length));
    const names = Buffer.concat([Buffer.from("WebPush: info\0"), own, sender]);
    const secret = derive(pair.computeSecret(sender), auth, names, 32);
    const key = derive(secret, salt, Buffer.from("Content-Encoding: aes128gcm\0"), 16);
    const nonce = derive(secret, salt, Buffer.from("Content-Encoding: nonce\0"), 12);
    const cipher = createDecipheriv("aes-128-gcm", key, nonce);
    cipher.setAuthTag(sealed.subarray(-16));
    const text = Buffer.concat([cipher.update(sealed.subarray(0, -16)), cipher.final()]);
    // the text ends with a 2, which zeros may follow
    return text.subarray(0, text.lastIndexOf(2)).toString();
  }

  return { keys: { p256dh: own.toString("base64url"), auth: auth.toString("base64url") }, decrypt };
}

/** Whether the sender has the key that the browser has named, and means this push service (RFC 8292). */
function isSigned(authorization: string, serverKey: string, origin: string): boolean {
  const [, token = "", key] = /^vapid t=([^,]+), ?k=(.+)$/.exec(authorization) ?? [];
  const [head = "", claims = "", signature = ""] = token.split(".");
  const point = Buffer.from(serverKey, "base64url");
  const [x, y] = [point.subarray(1, 33), point.subarray(33)].map((part) => part.toString("base64url"));
  const publicKey = createPublicKey({ key: { kty: "EC", crv: "P-256", x, y }, format: "jwk" });
  const signed = Buffer.from(`${head}.${claims}`);
  const isOwn = verify(
    "sha256",
    signed,
    { key: publicKey, dsaEncoding: "ieee-p1363" },
    Buffer.from(signature, "base64url"),
  );
  if (!isOwn || key !== serverKey) return false;
  const { aud, exp, sub } = JSON.parse(Buffer.from(claims, "base64url").toString()) as Record<string, unknown>;
  const leftSeconds = Number(exp) - Date.now() / 1000;
  return aud === origin && leftSeconds > 0 && leftSeconds <= 86_400 && String(sub).startsWith("mailto:");
}

/** A push service on this machine, as strict as a real one. Its certificate is made for this run. */
export class PushReceiver {
  /** All pushes that it has accepted. */
  readonly received: Push[] = [];
  /** What happens to the next pushes: a refusal with this status, or a lost answer to an accepted one. */
  readonly faults: (number | "lost answer")[] = [];
  /** How many connections there were. */
  connections = 0;
  private readonly subscribers = new Map<string, Subscriber>();

  private constructor(
    private readonly server: Server,
    private readonly folder: string,
  ) {}

  static async open(): Promise<PushReceiver> {
    const folder = mkdtempSync(join(tmpdir(), "quilba-push-"));
    const [key, certificate] = [join(folder, "key.pem"), join(folder, "certificate.pem")];
    const form = "req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -days 2 -subj /CN=localhost";
    const more = ["-addext", "subjectAltName=DNS:localhost", "-keyout", key, "-out", certificate];
    execFileSync("openssl", [...form.split(" "), ...more], { stdio: "pipe" });
    const server = createServer({ key: readFileSync(key), cert: readFileSync(certificate) });
    const receiver = new PushReceiver(server, folder);
    server.on("connection", () => receiver.connections++);
    server.on("request", async (request, reply) => {
      const fault = receiver.faults.shift();
      const status = typeof fault === "number" ? fault : await receiver.take(request).catch(() => 400);
      if (fault === "lost answer") request.socket.destroy();
      else reply.writeHead(status).end();
    });
    await new Promise<void>((ready) => server.listen(0, "127.0.0.1", ready));
    return receiver;
  }

  /** The file for the service's setting `PUSH_CERTIFICATE`. */
  get certificate(): string {
    return join(this.folder, "certificate.pem");
  }

  private get origin(): string {
    return `https://localhost:${(this.server.address() as AddressInfo).port}`;
  }

  /** Creates a subscription. `deliver` is called with each payload that arrives. */
  subscribe(serverKey: string, deliver: (payload: string) => unknown = () => {}): Subscription {
    const { keys, decrypt } = createKeys();
    const endpoint = `${this.origin}/${randomUUID()}`;
    this.subscribers.set(endpoint, { serverKey, decrypt, deliver });
    return { endpoint, expirationTime: null, keys };
  }

  unsubscribe(endpoint: string): boolean {
    return this.subscribers.delete(endpoint);
  }

  private async take(request: IncomingMessage): Promise<number> {
    const parts: Buffer[] = [];
    for await (const part of request) parts.push(part as Buffer);
    const body = Buffer.concat(parts);
    const { headers, method, url } = request;
    const endpoint = this.origin + url;
    const subscriber = this.subscribers.get(endpoint);
    if (method !== "POST" || !subscriber) return 410;
    if (!isSigned(headers.authorization ?? "", subscriber.serverKey, this.origin)) return 403;
    if (headers["content-encoding"] !== "aes128gcm" || !headers.ttl) return 400;
    if (body.length > 4096) return 413;
    const text = subscriber.decrypt(body);
    this.received.push({ endpoint, payload: JSON.parse(text), ttlSeconds: Number(headers.ttl) });
    await subscriber.deliver(text);
    return 201;
  }

  /** Makes the push service unreachable. */
  async stop(): Promise<void> {
    this.server.closeAllConnections();
    await new Promise((done) => this.server.close(done));
  }

  async close(): Promise<void> {
    await this.stop();
    rmSync(this.folder, { recursive: true, force: true });
  }
}
