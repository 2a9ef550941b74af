/*
 * One test takes the route through its states in order: no model connected, a working one, refused
 * requests, then a model that fails. The settings change on the running service, so the same
 * session meets each state, and `model.asked` shows what has left the service.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { openModelServer } from "../../tests/model-server";
import { openTestService } from "../test-service";

test("the assistant hands the text to the model of this installation, and nothing else", async () => {
  const { service, person } = openTestService();
  const anna = person("Анна");
  const ask = async (mode: string, text: string) => {
    const { status, body } = await anna.post("/api/assistant", { mode, text });
    return [status, body.text ?? body.error];
  };
  const hasModel = async () => (await anna.get("/api/integrations")).body.ai;
  expect([await ask("rewrite", "привет"), await hasModel()]).toEqual([
    [424, "Внешняя модель ИИ пока не подключена."],
    false,
  ]);

  const model = await openModelServer();
  onTestFinished(model.close);
  service.settings.assistant = { address: model.address, model: "small" };
  model.answer = "\n– Хлеб\n– Молоко\n";
  // The spaces around the question and the line breaks around the answer are gone, while the break
  // between the two list lines stays.
  expect([await ask("plan", " хлеб и молоко "), await hasModel()]).toEqual([[200, "– Хлеб\n– Молоко"], true]);
  const [request = expect.fail()] = model.asked;
  expect([request.model, request.messages.map(({ role }) => role), request.messages[1]?.content]).toEqual([
    "small",
    ["system", "user"],
    "хлеб и молоко",
  ]);

  expect(await ask("dance", "хлеб")).toEqual([400, "Неверный запрос."]);
  expect(await ask("plan", "а".repeat(4001))).toEqual([400, "Ваш текст: не больше 4000 знаков."]);
  // Still the one request from above: a wrong mode and a text of 4001 characters are refused
  // before the model is asked.
  expect(model.asked).toHaveLength(1);
  const log = vi.spyOn(console, "error").mockReturnValue();
  // Both answers end in the same refusal and are logged once each, hence the two calls expected
  // below.
  for (const answer of [500, ""]) {
    model.answer = answer;
    expect(await ask("answer", "хлеб")).toEqual([
      424,
      "Модель сейчас не отвечает. Текст остался в поле, попробуйте позже.",
    ]);
  }
  expect(log).toHaveBeenCalledTimes(2);
});
