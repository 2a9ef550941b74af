/*
 * Both entry points show the same one-field panel, one to rename a topic and the other to make a
 * new one. Each hands its result to the caller's `save` and closes the panel only once that has
 * succeeded, so a failed save leaves the form on screen. Renaming sends the trimmed title with the
 * topic's own id, while creation goes through a kept draft that carries a request id beside the
 * title.
 */
import type { PageApp } from "../app/app";
import { fillFields, readFields } from "../forms/form-fields";
import { createFormRun } from "../forms/form-run";
import { keepRequest } from "../forms/kept-fields";
import { openPanel, type Panel } from "../forms/panel";
import { html } from "../kit/html";
import { uuid } from "../kit/ids";
import { isRecord, messageOf, textOf } from "../kit/records";
import type { Notebook } from "./note-records";

export interface NewTopic {
  title: string;
  /** The service makes one topic for each id, however often it is sent. */
  requestId: string;
}

interface TopicFormOptions<Topic> {
  app: PageApp;
  owner: string;
  save: (topic: Topic) => Promise<void>;
}

/**
 * An empty `value` means a new topic: only then does the form get the `data-draft` mark and a
 * hidden field with a fresh request id.
 */
const openForm = (app: PageApp, owner: string, title: string, value = ""): Panel =>
  openPanel(app, {
    title,
    owner,
    content: html`<form id="topicForm"${!value && html` data-draft`}>
      ${!value && html`<input type="hidden" name="requestId" value="${uuid()}">`}
      <label>Название<input name="title" maxlength="80" required autocomplete="off" dir="auto" value="${value}"></label>
      <p class="form-error" role="alert"></p>
      <button type="submit">Сохранить</button></form>`,
  });

const titleIn = ({ root }: Panel) => root.querySelector("[name=title]") as HTMLInputElement;

export function renameTopic({ app, owner, save, topic }: TopicFormOptions<Notebook> & { topic: Notebook }): void {
  const panel = openForm(app, owner, "Название темы", topic.title);
  titleIn(panel).select();
  createFormRun(app.notice)("#topicForm", async ({ title }) => {
    await save({ id: topic.id, title: String(title).trim() });
    panel.close();
  });
}

export function createTopic({ app, owner, save }: TopicFormOptions<NewTopic>): void {
  const panel = openForm(app, owner, "Новая тема");
  const form = panel.root.querySelector("form") as HTMLFormElement;
  const line = form.querySelector(".form-error") as HTMLElement;
  titleIn(panel).focus();
  const draft = keepRequest<NewTopic>(form, {
    owner,
    scope: "group",
    target: "notebook-new-topic",
    maxLength: 400,
    isCurrent: panel.isCurrent,
    read(value) {
      if (!isRecord(value)) throw new Error("Сохранённый черновик темы не читается");
      // A kept draft whose id reads as empty gets a new one, so that the topic isn't sent without
      // an id.
      return { title: textOf(value.title), requestId: textOf(value.requestId) || uuid() };
    },
    valuesOf: () => readFields(form) as unknown as NewTopic,
    fillForm: (_, topic) => fillFields(form, { ...topic }),
    onSaved(failure) {
      // A call without a failure also clears the message that an earlier failure left.
      line.textContent = failure ? messageOf(failure) : "";
    },
  });
  createFormRun(app.notice)("#topicForm", async () => {
    await draft.submit(save);
    panel.close();
  });
}
