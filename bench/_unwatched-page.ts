/*
 * Controls a page with DevTools commands that travel as messages through the browser's session.
 * `send` numbers a command and files its resolver in `waiting`; the listener parses each reply and
 * resolves the one with the same number. The returned methods build on this, except for cookies
 * and closing, which address the browser itself.
 */
import type { Browser } from "@playwright/test";

/**
 * Opens a page that Playwright doesn't observe. It would copy everything that its pages load and send, which takes
 * longer than what is measured here. With `isKept`, the browser stores its data on the disk, as for real users.
 */
export async function openUnwatchedPage(browser: Browser, url: string, { isKept = false } = {}) {
  const devtools = await browser.newBrowserCDPSession();
  const { browserContextId } = isKept ? {} : await devtools.send("Target.createBrowserContext");
  const { targetId } = await devtools.send("Target.createTarget", { url, browserContextId });
  const { sessionId } = await devtools.send("Target.attachToTarget", { targetId });
  const waiting = new Map<number, (reply: { result: never; error?: { message: string } }) => void>();
  devtools.on("Target.receivedMessageFromTarget", ({ message }) => {
    const reply = JSON.parse(message);
    // Events of the page carry no id, so they find no entry and are dropped.
    waiting.get(reply.id)?.(reply);
  });

  async function send<Result>(method: string, params: object): Promise<Result> {
    // Entries are never removed, so the size gives the numbers 1, 2, 3 without repeats; removing
    // answered ones would reuse numbers.
    const id = waiting.size + 1;
    // Registered before sending, so that the reply can't come too early.
    const reply = new Promise<{ result: Result; error?: { message: string } }>((resolve) => waiting.set(id, resolve));
    await devtools.send("Target.sendMessageToTarget", { sessionId, message: JSON.stringify({ id, method, params }) });
    const { result, error } = await reply;
    if (error) throw new Error(`${method}: ${error.message}`);
    return result;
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
    /** Chooses a file in the field that the expression returns. */
    async choose(expression: string, file: string): Promise<void> {
      // Without `returnByValue` the browser answers with a reference to the element, which the
      // next command needs.
      const { result } = await send<{ result: { objectId: string } }>("Runtime.evaluate", { expression });
      await send("DOM.setFileInputFiles", { files: [file], objectId: result.objectId });
    },
    setCookie: (cookie: { name: string; value: string; url: string }) =>
      devtools.send("Storage.setCookies", { cookies: [cookie], browserContextId }),
    // Disposing of a context closes its page too. The default context has no id here and stays, so
    // only the page is closed.
    close: () =>
      browserContextId
        ? devtools.send("Target.disposeBrowserContext", { browserContextId })
        : devtools.send("Target.closeTarget", { targetId }),
  };
}
