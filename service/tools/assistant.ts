/*
 * One POST route checks the mode and the text, picks the fixed instruction for that mode and hands
 * both to `askModel`, which makes a single chat request and returns the trimmed, shortened answer.
 * Whatever fails in that call, be it the network, the time limit, a bad status or an empty answer,
 * comes back as an exception and becomes one 424 refusal. The route reads `settings.assistant`
 * anew for each request, so a model can be connected while the service runs.
 */
import type { Hono } from "hono";
import { cutText } from "../../src/kit/cut-text";
import { isRecord, recordsOf, textOf as textIn } from "../../src/kit/records";
import { choiceOf, neededText, readBody } from "../body";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";
import type { Settings } from "../settings";

/**
 * The text assistant. A model on a server of this installation writes the answer, and receives only the text that
 * the user has sent for it.
 */

/** A model without a graphics card needs this long. */
const answerMs = 110_000;
/** The longest answer for which the page has room. */
const mostCharacters = 6000;

/**
 * `wish` goes to the model as the system message, `notice` goes back to the page beside the
 * answer. A new mode needs an entry here and its name in the list given to `choiceOf`.
 */
const tasks = {
  rewrite: {
    wish: "Перепиши текст пользователя грамотно, ясно и доброжелательно. Сохрани смысл, имена, даты и числа, ничего не выдумывай. Ответь только готовым текстом, на языке исходного.",
    notice: "Проверьте текст перед отправкой.",
  },
  plan: {
    wish: "Составь из текста пользователя короткий список дел: каждое дело с новой строки, сначала «– ». Сохрани имена, даты и числа, ничего не выдумывай. Ответь только списком.",
    notice: "Проверьте список: ничего ли не забыто.",
  },
  answer: {
    wish: "Ответь на вопрос пользователя по-русски, коротко и по делу. Если не знаешь точно, так и скажи.",
    notice: "Модель может ошибаться. Проверьте важное по другим источникам.",
  },
};

async function askModel(
  { address, model }: NonNullable<Settings["assistant"]>,
  { wish, text, gone }: { wish: string; text: string; gone: AbortSignal },
): Promise<string> {
  // Ends at whichever comes first, the departure of the user or `answerMs`. The signal covers the
  // reading of the body too, so a server that stalls after its headers can't hold the request
  // longer.
  const response = await fetch(`${address}/chat/completions`, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify({
      ...(model && { model }),
      messages: [
        { role: "system", content: wish },
        { role: "user", content: text },
      ],
    }),
    signal: AbortSignal.any([gone, AbortSignal.timeout(answerMs)]),
  });
  if (!response.ok) throw new Error(`the model server answers ${response.status}`);
  const reply: unknown = await response.json();
  // A reply that is no record, or a first choice without a message, leads to an empty string, and
  // so to the throw below instead of a type error.
  const [choice] = isRecord(reply) ? recordsOf(reply.choices) : [];
  const answer = isRecord(choice?.message) ? textIn(choice.message.content).trim() : "";
  if (!answer) throw new Error("the model server gives no text");
  return cutText(answer, mostCharacters);
}

export function routes(app: Hono<Env>, { settings }: Service): void {
  app.post("/api/assistant", async (context) => {
    const form = await readBody(context);
    const { wish, notice } = tasks[choiceOf(form.mode, ["rewrite", "plan", "answer"])];
    const text = neededText(form.text, 4000, "Ваш текст");
    // Comes after the checks of the form, so a wrong mode gets its own refusal even where no model
    // is connected.
    if (!settings.assistant) throw new Refusal(424, "Внешняя модель ИИ пока не подключена.");
    const { signal: gone } = context.req.raw;
    try {
      return context.json({ text: await askModel(settings.assistant, { wish, text, gone }), notice });
    } catch (error) {
      // A user who has left isn't a fault of the model and isn't logged. The time limit doesn't
      // abort `gone`, so a model that is too slow does reach the log.
      if (!gone.aborted) console.error(error);
      throw new Refusal(424, "Модель сейчас не отвечает. Текст остался в поле, попробуйте позже.");
    }
  });
}
