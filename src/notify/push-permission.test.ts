/*
 * Follows one permission request through a timeout, a late answer, a new question and a final
 * refusal. The steps build on each other, and `questions` counts how often the browser was really
 * asked.
 */
import { expect, test } from "vitest";
import { createPushPermissionRequest } from "./push-permission";

test("whoever presses again while the browser still asks waits for the same question", async () => {
  let answer: (permission: NotificationPermission) => void = () => {};
  let questions = 0;
  const notification = {
    permission: "default" as NotificationPermission,
    requestPermission() {
      questions += 1;
      return new Promise<NotificationPermission>((resolve) => {
        answer = resolve;
      });
    },
  };
  const request = createPushPermissionRequest(notification, { timeoutMs: 30 });
  const first = request();
  // the question came during the press itself
  expect(questions).toBe(1);
  // The deadline ends only this wait. The browser's question stays open, so the second press joins
  // it and the count remains 1.
  await expect(first).rejects.toThrow("Браузер не ответил на запрос уведомлений.");
  const second = request();
  answer("granted");
  expect([await second, questions]).toEqual(["granted", 1]);
  const third = request();
  answer("denied");
  expect([await third, questions]).toEqual(["denied", 2]);
  // Once the permission is decided, it is returned without a question.
  notification.permission = "denied";
  expect([await request(), questions]).toEqual(["denied", 2]);
});
