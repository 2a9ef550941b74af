import type { Browser } from "@playwright/test";

/**
 * A page that Playwright knows nothing of. It would keep a copy of all that its pages load, and that copying holds them up
 * for longer than what is measured here.
 */
export async function openUnwatchedPage(browser: Browser, url: string) {
  const devtools = await browser.newBrowserCDPSession();
  const { browserContextId } = await devtools.send("Target.createBrowserContext");
  const { targetId } = await devtools.send("Target.createTarget", { url, browserContextId });
  const { sessionId } = await devtools.send("Target.attachToTarget", { targetId });
  const waiting = new Map<number, (reply: { result: never }) => void>();
  devtools.on("Target.receivedMessageFromTarget", ({ message }) => {
    const reply = JSON.parse(message);
    waiting.get(reply.id)?.(reply);
  });

  async function send<Result>(method: string, params: object): Promise<Result> {
    const id = waiting.size + 1;
    const reply = new Promise<{ result: Result }>((resolve) => waiting.set(id, resolve));
    await devtools.send("Target.sendMessageToTarget", { sessionId, message: JSON.stringify({ id, method, params }) });
    return (await reply).result;
  }

  return {
    async evaluate<Result>(expression: string): Promise<Result> {
      const options = { expression, awaitPromise: true, returnByValue: true };
      const { result, exceptionDetails } = await send<{ result: { value: Result }; exceptionDetails?: object }>(
        "Runtime.evaluate",
        options,
      );
      if (exceptionDetails) throw new Error(JSON.stringify(exceptionDetails));
      return result.value;
    },
    async press(): Promise<void> {
      for (const type of ["mousePressed", "mouseReleased"])
        await send("Input.dispatchMouseEvent", { type, x: 5, y: 5, button: "left", clickCount: 1 });
    },
    close: () => devtools.send("Target.disposeBrowserContext", { browserContextId }),
  };
}
