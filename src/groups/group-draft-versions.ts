/*
 * Adds a section to the form that lists separately kept versions of the draft and restores or
 * removes them. Listing and restoring go through one runner, which lets a single task work at a
 * time and writes its resulting text into the status line. The list is built anew on each showing.
 */
import { versionList } from "../forms/version-list";
import { elementOf, html } from "../kit/html";
import { messageOf } from "../kit/records";
import type { GroupCreateDraft } from "./group-create-draft";

const mostPreview = 240;

/** Lists the versions of the draft from other windows, above the submit button. Restoring one deletes none. */
export function bindGroupDraftVersions(
  form: HTMLFormElement,
  draft: Pick<GroupCreateDraft, "versions" | "restore" | "remove">,
  isCurrent: () => boolean,
): void {
  const section = elementOf(html`<section class="versions" aria-label="Сохранённые версии группы">
    <button class="text-button" type="button">Сохранённые версии черновика</button>
    <div></div><p class="hint" role="status"></p></section>`);
  const place = section.querySelector("div") as HTMLElement;
  const line = section.querySelector("p") as HTMLElement;
  let isBusy = false;

  // A press during another task is ignored, not queued. A failure becomes the text of the line, so
  // `isBusy` is reset after it as well.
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
    const list = versionList({
      versions: others.map(({ revision, value: { title, description, topic } }) => ({
        revision,
        name: title || "Без названия",
        text: (description || topic || "").slice(0, mostPreview),
        remove: () => draft.remove(revision),
      })),
      restore: (revision) =>
        run(async () => {
          // The second revision is the one that stood first when this list was built, not at the
          // time of the press.
          await draft.restore(revision, current?.revision ?? "");
          // Called directly, because `run` is still busy with this task and would ignore it. Its
          // text is dropped in favour of the one below.
          await showVersions();
          return "Версия восстановлена. Прежняя версия сохранена отдельно.";
        }),
      tell: (text) => line.replaceChildren(text),
    });
    place.replaceChildren(list);
    return others.length > 0
      ? "Выберите версию. Текущий ввод будет сохранён перед восстановлением."
      : "Отдельных версий нет.";
  }

  (section.querySelector("button") as HTMLButtonElement).onclick = () => run(showVersions);
  // Without a submit button the section is not attached at all.
  form.querySelector("[type=submit]")?.before(section);
}
