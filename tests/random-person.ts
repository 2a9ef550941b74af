import { setTimeout } from "node:timers/promises";
import type { BrowserContext, Locator, Page } from "@playwright/test";
import type { Dice } from "./dice";
import type { FaultyNetwork } from "./faulty-network";
import { openWindow } from "./killable-browser";
import { openApp, untilInstalled, expect as usual } from "./service";

// connections and pages break at any time, so waits have to be long
const soon = { timeout: 40_000 };
const expect = usual.configure(soon);

/** How many messages of a conversation are compared. */
export const newest = 30;

/** A conversation in which people write. */
export interface Place {
  id: string;
  /** The title at the top of the conversation. */
  title: string;
}

export type SentFile = { name: string; mimeType: string; buffer: Buffer } | { name: string; path: string };

/** A voice message, with the name that the device gives it. */
export const voice = { name: "Голосовое сообщение.webm", isSpoken: true } as const;

/**
 * Chooses a large file by its path. With a browser that it hasn't started itself, Playwright would send the bytes,
 * which takes minutes.
 */
export async function chooseLarge(page: Page, path: string): Promise<void> {
  const session = await page.context().newCDPSession(page);
  const { result } = await session.send("Runtime.evaluate", { expression: 'document.querySelector("#chatUpload")' });
  await session.send("DOM.setFileInputFiles", { objectId: result.objectId, files: [path] });
}

/** Something that is sent by a form with a draft. */
export interface Form {
  /** The target of the form, as the service names it. */
  place: string;
  text: string;
  /** What stands in the field until the form is sent, if it isn't the text. */
  value?: string;
  /**
   * Opens the form, and returns the field that shows whether there is something to send; null when the screen shows
   * that it was sent.
   */
  open: (isPressed: boolean) => Promise<Locator | null>;
  fill: (field: Locator) => Promise<unknown>;
  /** The button that sends the form. */
  submit?: string;
}

/** A person with an address and a connection of their own. The page can be killed after any press. */
export class Person {
  page!: Page;
  dice!: Dice;
  /** What the person has sent, in order, by conversation. */
  sent: Record<string, string[]> = {};
  /** The last answer to each poll and event. */
  answers: Record<string, string> = {};
  /** The positions that are no longer shared. */
  private stopped = new Set<string>();

  constructor(
    readonly name: string,
    readonly account: string,
    readonly address: string,
    readonly network: FaultyNetwork,
    private readonly write: (line: string) => void,
  ) {}

  begin(dice: Dice): void {
    this.dice = dice;
    this.sent = {};
    this.answers = {};
  }

  log(text: string): void {
    this.write(`${this.name}: ${text}`);
  }

  async open(context: BrowserContext): Promise<void> {
    this.page = await openWindow(context);
    await this.enter();
  }

  /** Opens the app, also after the page was killed. */
  async enter(): Promise<void> {
    const { page } = this;
    page.setDefaultTimeout(60_000);
    await page.goto(`${this.address}/app`);
    const again = page.locator("button, a", { hasText: "Повторить загрузку" }).filter({ visible: true });
    const ready = page.locator("[data-quilba-startup=ready]");
    while (!(await ready.count())) {
      await ready.or(again).first().waitFor({ state: "attached" });
      if (!(await again.count())) continue;
      this.log("loads the page again");
      await again.click().catch(() => undefined);
    }
    await untilInstalled(page);
    page.setDefaultTimeout(soon.timeout);
  }

  /** Tries something that may be impossible without a network, so it doesn't wait for long. */
  async attempt<Result>(work: () => Promise<Result>): Promise<Result> {
    const { page } = this;
    page.setDefaultTimeout(8000);
    try {
      return await work();
    } finally {
      page.setDefaultTimeout(soon.timeout);
    }
  }

  /** Prints what the page shows, to help find the cause of a failure. */
  async describe(): Promise<void> {
    const { page } = this;
    const read = async () => {
      const phase = await page.locator("html").getAttribute("data-quilba-startup");
      const text = await page.locator("body").innerText();
      const line = await page.evaluate(async () => {
        const reply = await fetch("/api/chat-polls", { method: "POST", body: "{}" });
        return `online ${navigator.onLine}, a write: ${reply.status} ${await reply.text()}`;
      });
      return `${page.url()} ${phase}, ${line}: ${text.replace(/\s+/g, " ").slice(-1500)}`;
    };
    this.log(`his page: ${await Promise.race([read().catch(String), setTimeout(5000, "doesn't answer")])}`);
  }

  note(place: string, text: string): void {
    this.log(`→ ${place}: ${text}`);
    this.sent[place] = [...(this.sent[place] ?? []), text];
  }

  /** Sometimes ends the page in one of several ways. Answers whether it has done so. */
  async breakOff(): Promise<boolean> {
    const { page, dice } = this;
    if (!dice.chance(0.3)) return false;
    await setTimeout(dice.upTo(400));
    const way = dice.pick(["reload", "close", "crash"]);
    this.log(way);
    if (way === "crash") {
      const session = await page.context().newCDPSession(page);
      const crashed = page.waitForEvent("crash");
      session.send("Page.crash").catch(() => undefined);
      await crashed;
    }
    const context = page.context();
    if (way === "reload") await this.enter();
    else {
      await page.close();
      await this.open(context);
    }
    return true;
  }

  private async closeDialog(page: Page): Promise<void> {
    const dialog = page.locator("dialog[open]");
    if (await dialog.count()) await page.keyboard.press("Escape");
    await expect(dialog).toHaveCount(0);
  }

  /** Opens a section of the app, also from a page that stands beside it. */
  async openSection(name: string): Promise<void> {
    if (new URL(this.page.url()).pathname !== "/app") await this.enter();
    await this.closeDialog(this.page);
    await this.page.evaluate((route) => {
      location.hash = route;
    }, name);
  }

  /** Opens a page that stands beside the app. */
  async openPage(path: string): Promise<void> {
    await this.page.goto(this.address + path);
  }

  /** Whether the page shows this, now or in a moment. */
  async sees(part: Locator): Promise<boolean> {
    return part
      .first()
      .waitFor({ timeout: 3000 })
      .then(
        () => true,
        () => false,
      );
  }

  /** Takes over the draft that the open form offers, if there is one. */
  async restore(offer: string): Promise<void> {
    const button = this.page.locator("dialog[open]").getByRole("button", { name: offer, exact: true });
    if (!(await this.sees(button))) return;
    await button.click();
    await expect(button).toBeHidden({ timeout: 5000 });
  }

  async openPlace({ id, title }: Place, page = this.page): Promise<void> {
    // the app begins where the person was last
    if (page === this.page && !/\/app(#chats.*)?$/.test(page.url())) await this.openSection("chats");
    await this.closeDialog(page);
    const head = page.locator(".chat-head", { hasText: title });
    if (!(await head.isVisible())) await page.locator(`[data-chat="${id}"]`).click();
    await expect(head).toBeVisible();
    await this.pressAgain(id, page);
  }

  /** Presses again when the browser was killed before the message was queued: then the text is still in the field. */
  private async pressAgain(place: string, page: Page): Promise<void> {
    const field = page.locator("#messageInput");
    const left = (await field.isVisible()) ? await field.inputValue() : "";
    if (!left || this.sent[place]?.at(-1)?.split(" + ")[0] !== left) return;
    this.log("presses again");
    // the text may still be on its way out of the field
    for (let tries = 0; tries < 20 && (await field.inputValue()) === left; tries += 1)
      await page
        .locator("#sendForm [type=submit]")
        .click({ timeout: 2000 })
        .catch(() => undefined);
  }

  private async press(text: string, page = this.page): Promise<void> {
    await page.locator("#messageInput").fill(text);
    // waits until the device has stored the draft
    await setTimeout(300);
    await page.locator("#sendForm [type=submit]").click();
  }

  /** The message that the page shows when something can't be done without a network. */
  private refusal(): Locator {
    return this.page.locator("#notice.visible", { hasText: /подключитесь|Не удалось связаться/ });
  }

  private async speak(): Promise<void> {
    const button = this.page.locator("#recordVoice");
    await button.click();
    await expect(button).toHaveAttribute("data-recording", "1");
    await setTimeout(500 + this.dice.upTo(1000));
    await button.click();
  }

  private async choose(file: SentFile | typeof voice): Promise<void> {
    const { page } = this;
    const chosen = page.locator('[data-part="file"]', { hasText: file.name });
    if ("isSpoken" in file) {
      await this.speak();
      await chosen.waitFor();
    } else
      while (!(await chosen.count())) {
        if ("path" in file) await chooseLarge(page, file.path);
        else await page.locator("#chatUpload").setInputFiles(file);
        await chosen.or(this.refusal()).first().waitFor();
      }
    // storing a large file takes long, and the next message has to wait for it
    await expect(page.locator('[data-part="storing"]')).toHaveCount(0, { timeout: 120_000 });
  }

  async send(place: Place, text: string, file?: SentFile | typeof voice, more = ""): Promise<void> {
    await this.openPlace(place);
    if (file) await this.choose(file);
    this.note(place.id, `${text}${file ? ` + ${file.name}` : ""}${more}`);
    await this.press(text);
    if (await this.breakOff()) await this.openPlace(place);
  }

  /** Opens the menu of one of the newest delivered messages. Answers false when there is none. */
  async openMenu(place: Place): Promise<boolean> {
    await this.openPlace(place);
    const ids = await this.page
      .locator("#messages .bubble:not(.deleted) [data-message-menu]")
      .evaluateAll((all) => all.map((one) => one.getAttribute("data-message-menu")));
    if (ids.length === 0) return false;
    const open = async () => {
      await this.page.locator(`#messages [data-message-menu="${this.dice.pick(ids.slice(-4))}"]`).click();
      await this.page.locator("dialog[open] [data-msg=reply]").waitFor();
      return true;
    };
    // the author may be deleting the message at the same moment
    return this.attempt(open).catch(() => false);
  }

  /**
   * Edits or deletes one of the person's own messages, until the change is visible. `now` returns the new text, or
   * null for a deletion.
   */
  async alter(place: Place, now: (text: string) => string | null, press: (text: string | null) => Promise<unknown>) {
    const all = this.sent[place.id] ?? [];
    const [old] = all.slice(-3);
    const [text = "", ...more] = old?.split(" + ") ?? [];
    if (!old) return this.log("has sent nothing there");
    const next = now(text);
    const id = await this.attempt(async () => {
      await this.openPlace(place);
      const message = this.page.locator("#messages .mine", { hasText: text });
      await message.locator("[data-message-menu]").waitFor();
      return message.getAttribute("data-message-id");
    }).catch(() => null);
    if (!id) return this.log("sees it waiting");
    const isDone = async (bubble: Locator) =>
      next === null
        ? (await bubble.and(this.page.locator(".deleted")).count()) > 0
        : (await bubble.locator(".message-text").textContent({ timeout: 5000 })) === next;
    for (let tries = 0; tries < 20; tries += 1) {
      const isOver = this.attempt(async () => {
        await this.openPlace(place);
        const bubble = this.page.locator(`#messages [data-message-id="${id}"]`);
        await bubble.waitFor();
        if (await isDone(bubble)) return true;
        await bubble.locator("[data-message-menu]").click();
        await press(next);
        if (!(await this.breakOff())) await usual(this.page.locator("dialog[open]")).toHaveCount(0);
        return false;
      });
      // reloads the page, because an open form would ask what to do with its text
      const giveUp = (error: unknown) => this.enter().then(() => this.log(`could not: ${String(error).slice(0, 200)}`));
      if (await isOver.catch(giveUp)) {
        this.log(`${text} → ${next}`);
        const changed = next === null ? [] : [[next, ...more].join(" + ")];
        const { [place.id]: _, ...elsewhere } = this.sent;
        const left = all.flatMap((one) => (one === old ? changed : one));
        this.sent = left.length > 0 ? { ...elsewhere, [place.id]: left } : elsewhere;
        return;
      }
    }
    throw new Error(`${this.name} gives up`);
  }

  /** Sends a message from another window of the same account. */
  async sendElsewhere(place: Place, text: string): Promise<void> {
    await this.openPlace(place);
    // waits until this window shows all earlier messages as delivered
    const undelivered = ".bubble.mine:not(.deleted, :has([data-queue-cancel], .message-receipt))";
    await expect(this.page.locator(undelivered)).toHaveCount(0);
    const other = await openWindow(this.page.context());
    await openApp(other, this);
    await this.openPlace(place, other);
    this.note(place.id, text);
    await this.press(text, other);
    const own = other.locator(".mine", { hasText: text });
    await expect(own.locator("[data-queue-cancel], .message-receipt")).toBeAttached();
    await other.close();
  }

  /** Fills in the form, and presses until it is empty again. */
  async insist({
    place,
    text,
    value: own = text,
    open,
    fill,
    submit = "dialog[open] [type=submit]",
  }: Form): Promise<void> {
    let isPressed = false;
    const press = async (): Promise<"pressed" | "empty"> => {
      const field = await open(isPressed);
      if (!field) return "empty";
      await field.or(this.refusal()).first().waitFor();
      const value = await field.inputValue({ timeout: 1000 });
      if (!value && isPressed) return "empty";
      if (value && value !== own) throw new Error(`something else stands there: ${value}`);
      // the page may have ended when the form was half filled
      if (!isPressed) {
        await fill(field);
        // waits until the device has stored the draft
        await setTimeout(500);
      }
      if (!isPressed) this.note(place, text);
      isPressed = true;
      await this.page.locator(submit).first().click();
      return "pressed";
    };
    for (let tries = 0; tries < 20; tries += 1) {
      try {
        if ((await this.attempt(press)) === "empty") return;
      } catch (error) {
        const screen = await this.page.locator("dialog[open], #notice").allInnerTexts();
        this.log(`could not: ${String(error).slice(0, 300)} ${screen.join("|").slice(0, 300)}`);
        continue;
      }
      if (await this.breakOff()) continue;
      await this.page.waitForFunction(
        (button) => !document.querySelector(`${button}:is(:disabled, [aria-disabled=true])`),
        submit,
      );
    }
    throw new Error(`${this.name} gives up`);
  }

  /** Answers the last card of this kind, and repeats that until the card has taken it. */
  async answer(place: Place, kind: string, press: (card: Locator) => Promise<string>): Promise<void> {
    await this.openPlace(place);
    const titles = this.page.locator(`${kind} h3`);
    // the conversation may still be opening
    await titles
      .first()
      .waitFor({ timeout: 3000 })
      .catch(() => undefined);
    const title = (await titles.allTextContents()).at(-1);
    if (!title) return this.log("finds nothing to answer");
    for (let tries = 0; tries < 20; tries += 1) {
      await this.openPlace(place);
      const card = this.page.locator(kind, { hasText: title });
      // without a network there is nothing to press
      const answer = await this.attempt(() => press(card)).catch(() => null);
      if (answer === null || (await this.breakOff())) continue;
      await expect(card).not.toHaveAttribute("aria-busy");
      const trouble = await card.locator("[role=status]").innerText();
      this.log(`answers ${title}: ${answer} ${trouble}`);
      if (trouble) continue;
      this.answers[title.replace("▦ ", "")] = answer;
      return;
    }
    throw new Error(`${this.name} gives up`);
  }

  /** The rows of the chat list as the page shows them. */
  async readList(): Promise<string[]> {
    const rows = await this.page.locator("#inboxList [data-chat]").allInnerTexts();
    return rows.map((row) => row.replace(/\s+/g, " "));
  }

  /** What the device itself answers to this read, as if the server were away. */
  async readSaved(path: string): Promise<unknown> {
    const { network, page } = this;
    const call = `GET ${path.split("?")[0]}`;
    // after a failure the device leaves the server alone for a while, and its copy would stay as old as it is
    const begun = network.calls.length;
    await expect.poll(() => network.calls.slice(begun).includes(call)).toBe(true);
    await setTimeout(1000);
    network.closed = call;
    try {
      const read = (address: string) => fetch(address).then((reply) => reply.json());
      return await page.evaluate(read, path);
    } finally {
      network.closed = null;
    }
  }

  /** Returns the question before an exit, which names what only this device has. */
  async askForExit(): Promise<Locator> {
    await this.openPage("/account");
    await this.page.getByRole("button", { name: "Выйти здесь" }).click();
    return this.page.getByRole("dialog");
  }

  /** Stops sharing the person's position. */
  async stopSharing(place: Place): Promise<void> {
    await this.openPlace(place);
    const stop = this.page.getByRole("button", { name: "Остановить передачу" });
    const card = this.page.locator(".mine", { has: stop }).first();
    while (await card.count()) {
      const id = (await card.getAttribute("data-message-id", { timeout: 1000 }).catch(() => null)) ?? "";
      if (this.stopped.has(id)) throw new Error(`${this.name} shares again what he has stopped`);
      const own = this.page.locator(`[data-message-id="${id}"]`).getByRole("button", { name: "Остановить передачу" });
      // the sharing may have just ended, or the press may fail without a network
      const press = () => own.click({ timeout: 2000 }).catch(() => undefined);
      await expect.poll(async () => (await own.count()) && press().then(() => own.count())).toBe(0);
      this.stopped.add(id);
    }
  }

  /** Returns what the person sees of a conversation. */
  async look(place: Place): Promise<object> {
    await this.openPlace(place);
    const { page } = this;
    const articles = page.locator("#messages article[data-message-id]");
    const shown = await articles.evaluateAll((all) =>
      all.map((one) => {
        const texts = [".message-text", ".message-reaction-summary"].map(
          (part) => one.querySelector(part)?.textContent,
        );
        const marks = [...one.querySelectorAll(".message-mark")].map((mark) => mark.ariaLabel);
        return [one.getAttribute("data-message-id"), ...texts, ...marks].filter(Boolean).join(" ");
      }),
    );
    return {
      newest: shown.slice(-newest),
      waiting: await page.locator("[data-queue-cancel], [data-message-waiting], [data-large-upload-id]").count(),
      draft: (await page.locator("#messageInput").isVisible()) ? await page.locator("#messageInput").inputValue() : "",
      file: await page.locator('[data-part="file"]').count(),
      versions: await page.locator("#draftVersions").isVisible(),
    };
  }
}
