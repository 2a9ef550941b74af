/*
 * Starts with both device permissions withdrawn, grants them through the help dialog, and checks
 * that it confirms this and can be closed.
 */
import { expect, test } from "./native-shell";
import { openApp } from "./service";

test("a new phone asks for the microphone and the camera", async ({ context, page, service }) => {
  // Runs before the page's own scripts, so the app finds both permissions missing on its first
  // look.
  await context.addInitScript(() => {
    Object.assign(window.phone.permissions, { microphone: false, camera: false });
  });
  await service.signIn(context, "Анна");
  await openApp(page, service);
  const help = page.getByRole("dialog", { name: "Доступ к микрофону и камере" });
  await help.getByRole("button", { name: "Разрешить на телефоне" }).click();
  await expect(help).toContainText("Микрофон и камера разрешены.");
  await expect(help.getByRole("button", { name: "Разрешено" })).toBeVisible();
  await help.getByRole("button", { name: "Закрыть" }).click();
  await expect(help).toHaveCount(0);
});
