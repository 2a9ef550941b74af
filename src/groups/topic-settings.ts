import { createChanges } from "../forms/changes";
import { drawFields, readFields } from "../forms/form-fields";
import { tellWhenLeft } from "../forms/left-form";
import { elementOf, html } from "../kit/html";
import { failPlainly } from "../kit/request-json";
import { type GroupTopic, readTopics, type TopicsPage } from "./topic-records";

const settingsOf = ({ closed, comments_topic }: GroupTopic) => ({ closed, commentsTopic: comments_topic });

/** The owner's settings of a topic: who can write in it, and which topic takes the questions about its materials. */
export function topicSettings(page: TopicsPage, topic: GroupTopic, topics: GroupTopic[]): HTMLElement {
  const { group, api, change, send } = page;
  const discussions = topics.filter(({ id, kind }) => kind === "discussion" && id !== topic.id);
  const isChosen = (id: string) => id === topic.comments_topic && html` selected`;
  // only for materials: two discussions linked to each other would both disappear from the list
  const choice =
    topic.kind === "materials" &&
    html`<label>Обсуждение для вопросов<select name="comments"><option value="">Комментарии отключены</option>${discussions.map(
      ({ id, title }) => html`<option value="${id}"${isChosen(id)}>${title}</option>`,
    )}</select></label>`;
  const settings = elementOf(
    html`<details><summary>Настройки темы</summary><form><label><input type="checkbox" name="closed"${
      topic.closed && html` checked`
    }><span>Только чтение для участников</span></label>${choice}<button class="secondary" type="button">Сохранить настройки темы</button></form></details>`,
  );
  const form = settings.querySelector("form") as HTMLFormElement;
  const button = form.querySelector("button") as HTMLButtonElement;
  const changes = createChanges(settingsOf(topic));
  async function save(): Promise<void> {
    const fields = new FormData(form);
    const chosen = { closed: fields.has("closed"), commentsTopic: String(fields.get("comments") ?? "") || null };
    async function configure(): Promise<void> {
      // a discussion has no second setting
      const newest = choice && (await readTopics(api, group.id)).find(({ id }) => id === topic.id);
      const next = newest ? changes(settingsOf(newest), chosen) : chosen;
      await api("/topics/configure", { group: group.id, topic: topic.id, ...next });
      drawFields(form, readFields(form));
    }
    const text = `Нет подтверждения, что настройки темы «${topic.title}» сохранены.`;
    const work = () => change(configure).catch(failPlainly);
    const saving = send(() => tellWhenLeft(work, { ...page, text }), { topic: topic.id });
    form.dataset.sending = "";
    // on a slow line only a grey button says that the press has counted
    form.inert = button.disabled = true;
    await saving;
    form.inert = button.disabled = false;
    delete form.dataset.sending;
  }
  button.onclick = save;
  form.onsubmit = (event) => {
    event.preventDefault();
    void save();
  };
  return settings;
}
