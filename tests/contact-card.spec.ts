/*
 * Walks Anna through the card of her chat partner Boris in one long session: online, then offline,
 * then after he has blocked her. openCard goes through the chat settings, so the card is closed
 * again between the stages. The block is written straight into the database, without any action in
 * her window.
 */
import { expect } from "./service";
import { test } from "./two-people";

test("who one talks with is a press away, also without a network", async ({ anna, service }) => {
  const card = anna.locator("#peerContactCard");
  const openCard = async () => {
    await anna.locator("#chatSettings").click();
    await anna.getByRole("button", { name: "О контакте" }).click();
  };
  await openCard();
  await expect(card.getByRole("heading", { name: "Борис" })).toBeVisible();
  await expect(card).toContainText("Номер не указан или скрыт владельцем");
  await card.getByRole("button", { name: "Уведомления" }).click();
  await expect(anna.getByRole("combobox", { name: "Уведомления" })).toBeVisible();
  await anna.locator("#chatPreferenceBack").click();
  // Back leads to the settings menu and not to the chat, so #chatSettings isn't pressed again
  // here.
  await anna.getByRole("button", { name: "О контакте" }).click();
  await card.getByRole("button", { name: "Поиск" }).click();
  await expect(anna.locator("#threadSearch")).toBeFocused();

  await anna.context().setOffline(true);
  await openCard();
  await expect(card.getByRole("status")).toContainText("Нет подтверждённого соединения.");
  await card.getByRole("button", { name: "Аудиозвонок" }).click();
  await expect(anna.locator(".sim-call-offer")).toBeVisible();
  // Two layers are open, the call offer and the card, hence two presses.
  await anna.keyboard.press("Escape");
  await anna.keyboard.press("Escape");
  await expect(card).toBeHidden();

  // Boris blocks her
  await anna.context().setOffline(false);
  // Boris is the account and Anna the peer: the block is his, and her view loses the data.
  service.change(({ run }) =>
    run(`insert into relations (account, kind, peer)
      select boris.id, 'blocks', anna.id from accounts boris, accounts anna where boris.name = 'Борис' and anna.name = 'Анна'`),
  );
  await openCard();
  await expect(card.getByRole("status")).toHaveText("Данные контакта больше недоступны");
  await expect(card.getByRole("button", { name: "Аудиозвонок" })).toBeDisabled();
});
