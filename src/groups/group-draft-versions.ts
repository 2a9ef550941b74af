import { elementOf, fill, html } from "../kit/html";
import { messageOf } from "../kit/records";
import type { GroupCreateDraft } from "./group-create-draft";

const mostPreview = 240;

/** Below the form: what other windows have left of it. Nothing here is sent or deleted. */
export function bindGroupDraftVersions(
  form: HTMLFormElement,
  draft: Pick<GroupCreateDraft, "versions" | "restore">,
  isCurrent: () => boolean,
): void {
  const section = elementOf(html`<section class="versions" aria-label="Сохранённые версии группы">
    <button class="text-button" type="button">Сохранённые версии черновика</button>
    <ul class="items"></ul><p class="hint" role="status"></p></section>`);
  const list = section.querySelector("ul") as HTMLElement;
  const line = section.querySelector("p") as HTMLElement;
  let isBusy = false;

  async function run(work: () => Promise<string>): Promise<void> {
    if (isBusy || !isCurrent()) return;
    isBusy = true;
    const text = await work().catch(messageOf);
    isBusy = false;
    if (isCurrent()) line.textContent = text;
  }

  async function showVersions(): Promise<string> {
    const versions = await draft.versions();
    const [current] = versions;
    const others = versions.filter((version) => !version.isCurrent);
    fill(
      list,
      html`${others.map(
        ({
          value: { title, description, topic },
          revision,
        }) => html`<li class="item"><div><b dir="auto">${title || "Без названия"}</b><small dir="auto">${(description || topic || "").slice(0, mostPreview)}</small></div>
          <button class="text-button" type="button" data-revision="${revision}">Восстановить эту версию</button></li>`,
      )}`,
    );
    for (const button of list.querySelectorAll<HTMLButtonElement>("[data-revision]"))
      button.onclick = () =>
        run(async () => {
          await draft.restore(button.dataset.revision ?? "", current?.revision ?? "");
          await showVersions();
          return "Версия восстановлена. Прежняя версия сохранена отдельно.";
        });
    return others.length > 0
      ? "Выберите версию. Текущий ввод будет сохранён перед восстановлением."
      : "Отдельных версий нет.";
  }

  (section.querySelector("button") as HTMLButtonElement).onclick = () => run(showVersions);
  form.append(section);
}
