/*
 * Describes two card forms, one for polls and one for events, and offers the actions that open
 * them through `openCardForm`. A description joins the form's texts and path with the function
 * that opens its saved draft, the label of a saved version and the drawing of the fields. When
 * drawing, `send` is taken out of the frame and the form gets a `create` built on it instead.
 */
import type { App } from "../app/app";
import { type CardForm, openCardForm } from "./card-form-panel";
import { chatEventCreateForm } from "./chat-event-ui";
import { pollCreateForm } from "./chat-poll-ui";
import { type EventDraft, openEventDraft } from "./event-form-draft";
import { openPollDraft, type PollDraft } from "./poll-form-draft";

const pollForm: CardForm<PollDraft> = {
  title: "Опрос",
  path: "chat-polls",
  texts: {
    opening: "Открываем сохранённый опрос…",
    notOpened: "Не удалось открыть черновик опроса: ",
    restored: "Восстановлен черновик опроса",
    versions: "Сохранённые версии опроса. Выберите до редактирования:",
    unconfirmed: "Нет подтверждения, что опрос создан. Он сохранён: откройте «Опрос» ещё раз.",
  },
  openDraft: openPollDraft,
  // Two unnamed polls can still be told apart by their options: without a question, Чай and Кофе
  // give "Без вопроса · Чай / Кофе".
  nameOf: ({ question, options }) => `${question || "Без вопроса"} · ${options.join(" / ")}`,
  // A poll is its own draft, so the same object goes to `send` twice.
  draw: ({ send, ...frame }) => pollCreateForm({ ...frame, create: (poll) => send(poll, poll) }),
};

const eventForm: CardForm<EventDraft> = {
  title: "Мероприятие",
  path: "chat-events",
  texts: {
    opening: "Открываем сохранённое мероприятие…",
    notOpened: "Не удалось открыть черновик мероприятия: ",
    restored: "Восстановлен черновик мероприятия",
    versions: "Сохранённые версии мероприятия. Выберите до редактирования:",
    unconfirmed: "Нет подтверждения, что мероприятие создано. Оно сохранено: откройте «Мероприятие» ещё раз.",
  },
  openDraft: openEventDraft,
  // An empty location is filtered out, so that the label doesn't end in a separator.
  nameOf: ({ title, location }) => [title || "Без названия", location].filter(Boolean).join(" · "),
  // The order turns round here: `create` gets the event first, `send` takes the draft first.
  draw: ({ send, ...frame }) => chatEventCreateForm({ ...frame, create: (event, draft) => send(draft, event) }),
};

export const openSection = (app: App) => ({
  actions: {
    createPoll: () => openCardForm(app, pollForm),
    createEvent() {
      // Without a connection the event form isn't opened at all; the poll form has no such
      // condition.
      if (!navigator.onLine) return app.notice("Для создания мероприятия подключитесь к интернету");
      return openCardForm(app, eventForm);
    },
  },
});
