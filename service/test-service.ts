import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Hono } from "hono";
import { onTestFinished } from "vitest";
import { createServer } from "./server";
import { openService } from "./service";
import { cookieName, type Env } from "./session";
import { signIn } from "./testing";

export interface Reply {
  status: number;
  headers: Headers;
  /** The JSON reply, typed as the test expects it. */
  // biome-ignore lint/suspicious/noExplicitAny: tests look at replies of every form
  body: any;
}

/** A browser that keeps its cookie. */
export class TestBrowser {
  constructor(
    private readonly app: Hono<Env>,
    public cookie = "",
    readonly account = "",
  ) {}

  async fetch(path: string, init: RequestInit = {}): Promise<Response> {
    const headers = new Headers(init.headers);
    if (this.cookie) headers.set("cookie", this.cookie);
    const response = await this.app.request(path, { ...init, headers });
    const given = response.headers.get("set-cookie")?.split(";")[0];
    if (given) this.cookie = given;
    return response;
  }

  async get(path: string, headers: HeadersInit = {}): Promise<Reply> {
    return this.read(await this.fetch(path, { headers }));
  }

  async post(path: string, body: unknown, headers: Record<string, string> = {}): Promise<Reply> {
    const all = { "content-type": "application/json", ...headers };
    return this.read(await this.fetch(path, { method: "POST", body: JSON.stringify(body), headers: all }));
  }

  private async read(response: Response): Promise<Reply> {
    return { status: response.status, headers: response.headers, body: await response.json() };
  }
}

/**
 * A whole service for one test, in a folder of its own and with a clock that the test moves. `fill` can write older
 * data into the folder first.
 */
export function openTestService({ now = Date.now(), fill = (_: string): void => {} } = {}) {
  const clock = { now };
  const data = mkdtempSync(join(tmpdir(), "quilba-service-"));
  fill(data);
  const service = openService({ data, port: 0, site: "http://app.localhost", files: data }, () => clock.now);
  const codes = new Map<string, string>();
  service.deliver = (_, to, code) => void codes.set(to, code);
  const app = createServer(service);
  onTestFinished(() => {
    service.db.close();
    rmSync(data, { recursive: true, force: true });
  });
  const browser = () => new TestBrowser(app);

  return {
    service,
    app,
    clock,
    browser,
    person(name: string): TestBrowser {
      const { account, token } = signIn(service, name);
      return new TestBrowser(app, `${cookieName}=${token}`, account);
    },
    /** The newest code that was sent to this contact; for a call, the file that stands for it. */
    codeFor: (contact: string) => codes.get(contact) ?? "",
    call: (file: string) => writeFileSync(file, ""),
  };
}
