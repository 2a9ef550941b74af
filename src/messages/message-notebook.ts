/*
 * Replaces a loading note in the dialog with one of two views, depending on whether any notebook
 * topics are found: a button that leads to the notebook, or a form to choose a topic. The chosen
 * topic goes to `keepCopy`, which the caller supplies and which does the saving.
 */
import type { IsCurrent } from "../chats/thread-dialog";
import { choiceField } from "../forms/choice-field";
import { html } from "../kit/html";
import { readNotebooks } from "../notes/note-records";
import type { MessageMenuContext } from "./message-menu-dialog";

const title = "Сохранить в блокнот";

/** Asks for a topic of the notebook, and saves a copy of the message there. */
export async function saveInNotebook(
  { app, dialog, formRun, show }: MessageMenuContext,
  keepCopy: (isCurrent: IsCurrent, notebook: string) => Promise<void>,
): Promise<void> {
  const isOpen = show(title, html`<p class="hint" role="status">Открываем…</p>`);
  const topics = readNotebooks(await app.api("notebooks", undefined, app.getOwner(), { serverFirst: true }));
  // A late answer must not draw over whatever has replaced the loading note.
  if (!isOpen()) return;
  if (topics.length === 0) {
    show(
      title,
      html`<p>Сначала создайте папку в блокноте.</p><button id="openNotebook" class="primary" type="button">Открыть блокнот</button>`,
    );
    const button = dialog.querySelector("#openNotebook") as HTMLButtonElement;
    button.onclick = () => {
      dialog.close();
      void app.route("notebook");
    };
    return;
  }
  // The form gets a check of its own; `isOpen` belongs to the loading note that it replaces.
  const isCurrent = show(
    title,
    html`<form id="messageActionForm">${choiceField(
      "Папка",
      "notebook",
      topics.map(({ id, title }) => [id, title] as const),
    )}
      <p class="hint">Личная копия текста и вложения сохранится, даже если оригинал удалят.</p>
      <p class="form-error" role="alert"></p><button type="submit">Сохранить</button></form>`,
  );
  formRun("#messageActionForm", async ({ notebook }) => {
    // If the copy fails, the notice is skipped and the failure goes on to `formRun`.
    await keepCopy(isCurrent, String(notebook));
    app.notice("Сохранено в блокноте");
  });
}
