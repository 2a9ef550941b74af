import type { BrowserContext } from "@playwright/test";
import { calls } from "./native-shell/calls";
import { documentSaver } from "./native-shell/document-saver";
import { mediaPermissions } from "./native-shell/media-permissions";
import { notifications } from "./native-shell/notifications";
import { phoneContacts } from "./native-shell/phone-contacts";
import { sharePlugins } from "./native-shell/share-plugins";
import { updates } from "./native-shell/updates";
import { test as base } from "./service";

/**
 * Simulates the Android shell. Each part stands for some members of its bridge. It is a function that runs in the
 * page before the page's own scripts, so it can't use anything from outside itself. Its state in `phone` contains
 * what the user does and what has reached the phone, and a journey can read and change it from the page.
 *
 * Tests of a single module can call a part as well.
 */
const parts = [documentSaver, sharePlugins, mediaPermissions, notifications, calls, updates, phoneContacts];

declare global {
  interface Window {
    phone: Phone;
  }
}

const userAgent =
  "Mozilla/5.0 (Linux; Android 14; Pixel 7; wv) AppleWebKit/537.36 (KHTML, like Gecko) Version/4.0 Chrome/156.0.0.0 Mobile Safari/537.36 QUILBANative/3.0";

/** Opens pages inside the shell, on a phone. */
export const insideShell = {
  userAgent,
  viewport: { width: 390, height: 844 },
  async context({ context }: { context: BrowserContext }, use: (context: BrowserContext) => Promise<void>) {
    for (const part of parts) await context.addInitScript(part);
    await use(context);
  },
};

export const test = base.extend(insideShell);

export { expect } from "./service";
