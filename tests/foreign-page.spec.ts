import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { consentRecord } from "../src/model/consent-record";
import { expect, openApp, test } from "./service";

const consents = consentRecord(true, true);
const codeRequest = JSON.stringify({ channel: "email", contact: "a@b.example", purpose: "login", consents, more: "=" });

// the cookie goes along to another port of the same host, and not to another site: there a new one would replace it
for (const host of ["app.localhost", "127.0.0.1"]) {
  test(`a page of ${host} with another port neither signs the reader out nor writes for him`, async ({
    page,
    context,
    browser,
    service,
  }) => {
    const owner = await service.signIn(context, "Анна");
    const boris = await service.signIn(await browser.newContext(), "Борис");
    const [name = "", value = ""] = codeRequest.split("=");
    const foreign = createServer((_, reply) => {
      reply.setHeader("content-type", "text/html");
      reply.end(`<!doctype html><form method="post" enctype="text/plain" action="${service.address}/auth/request">
        <input type="hidden" name='${name}' value='${value}'><button>Подарок</button></form>`);
    });
    await new Promise<void>((ready) => foreign.listen(0, "127.0.0.1", ready));
    await page.goto(`http://${host}:${(foreign.address() as AddressInfo).port}`);

    const block = JSON.stringify({ kind: "blocks", peer: boris, active: true });
    await page.evaluate(
      ([url, body]) => fetch(url, { method: "POST", body, mode: "no-cors", credentials: "include" }),
      [`${service.address}/api/privacy`, block] as const,
    );
    await page.getByRole("button").click();
    await expect(page.getByText("чужой страницы")).toBeVisible();

    await openApp(page, service);
    const read = (path: string) => page.evaluate(async (url) => (await fetch(url)).json(), path);
    expect(await read("/api/me")).toMatchObject({ id: owner });
    expect((await read("/api/privacy")).blocks).toEqual([]);
    foreign.closeAllConnections();
    foreign.close();
  });
}
