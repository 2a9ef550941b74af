import type { Page } from "@playwright/test";
import { openFaultyNetwork } from "./faulty-network";
import { openForm, openSection, read, records, type SavedRecord } from "./saved-records";
import { expect, test } from "./service";
import { post } from "./two-people";

/** Anna closes a form that is on its way. She is asked whether she waits, and learns how it has ended either way. */

test.use({ viewport: { width: 390, height: 844 } });

/** These give back what was typed in them, so that nobody has to wait. */
const withDraft = ["the own profile", "a note", "the people who see no statuses"];

interface SentForm extends Pick<SavedRecord, "begin" | "open" | "change" | "save" | "result"> {
  /** The path below /api/ that it writes to. */
  call: string;
}

const forms: Record<string, SentForm> = {
  ...Object.fromEntries(
    Object.entries(records).flatMap(([name, record]) => {
      const { elsewhere, open } = record;
      // on a page of its own it is the browser that asks
      if (name === "a master's card") return [];
      const form: SentForm = {
        ...record,
        call: elsewhere[0],
        async open(page) {
          await open(page);
          await post(page, ...elsewhere);
        },
      };
      return [[name, form]];
    }),
  ),
  "«Информация»": {
    async open(page) {
      await page.getByLabel("Меню приложения").click();
      await page.getByRole("button", { name: "Информация" }).click();
    },
    change: (page) => page.getByLabel("Несколько слов о себе").fill("Пеку хлеб"),
    save: "Сохранить",
    call: "account-details",
    result: ["account-details", { caption: "Пеку хлеб" }],
  },
  "the name of a topic": {
    begin: (_, service, anna) =>
      service.change(({ run }) =>
        run("insert into notebooks (id, owner, title, created) values ('home', ?, 'Дом', 1)", anna),
      ),
    async open(page) {
      await openSection(page, "notebook");
      await page.getByRole("button", { name: "Переименовать тему" }).click();
    },
    change: (page) => page.getByLabel("Название", { exact: true }).fill("Дача"),
    save: "Сохранить",
    call: "notebooks",
    result: ["notebooks", [{ title: "Дача" }]],
  },
};

const question = (page: Page) => page.getByRole("dialog", { name: "Закрыть, не дожидаясь ответа?" });

/** Closes the dialog, or leaves the screen. */
async function close(page: Page): Promise<void> {
  if (await page.locator("#modal").isVisible()) await page.keyboard.press("Escape");
  else await page.locator(".bottom [data-route=chats]").click();
}

for (const [name, form] of Object.entries(forms)) {
  const { change, save, call, result } = form;
  const [path, record] = result;

  const formIn = (page: Page) =>
    page.locator("form", { has: page.getByRole("button", { name: save, exact: true }) }).last();

  /** The form with its change in it. Answers with the button that saves it. */
  async function fillForm(device: Parameters<typeof openForm>[1]) {
    const { page } = device;
    await openForm(form, device);
    await change(page);
    const button = formIn(page).getByRole("button", { name: save, exact: true });
    await expect(button).toBeEnabled();
    return button;
  }

  const faults = withDraft.includes(name) ? [] : ["the line breaks", "only the answer is lost"];
  for (const fault of faults)
    test(`${name}, closed while it is being saved, and ${fault}`, async ({ page, context, service }) => {
      const network = await openFaultyNetwork(service);
      const button = await fillForm({ page, context, service, line: network });

      /** Saves, closes the form, answers the question, and only then the save fails. */
      async function saveAndClose(answer: string): Promise<void> {
        if (fault === "only the answer is lost") network.next(`POST /api/${call}`, "broken answer");
        const release = network.hold();
        await button.click();
        await close(page);
        await question(page).getByRole("button", { name: answer }).click();
        if (fault === "the line breaks") await network.breakOff(300);
        release();
      }

      await saveAndClose("Подождать");
      await expect(button).toBeEnabled();
      // a device that has lost its line writes again once it has read something
      await expect.poll(() => read(page, path)).toBeTruthy();
      await saveAndClose("Закрыть");
      await expect(formIn(page)).toBeHidden();
      await expect(page.locator("#notice.visible")).toContainText(/Нет подтверждения|Не удалось/);
      const stored = expect.poll(() => read(page, path));
      await (fault === "the line breaks" ? stored.not : stored).toMatchObject(record);
      await network.close();
    });

  test(`${name}, saved and closed at once over a good line, asks nothing`, async ({ page, context, service }) => {
    const button = await fillForm({ page, context, service });
    await page.evaluate(() => {
      const seen = new MutationObserver(() => {
        if (document.querySelector(".question")) document.documentElement.dataset.asked = "";
      });
      seen.observe(document.body, { childList: true });
    });
    await button.click();
    await close(page);
    await expect(formIn(page)).toBeHidden();
    await expect(page.locator("[data-asked]")).toHaveCount(0);
    await expect.poll(() => read(page, path)).toMatchObject(record);
  });
}
