import { createFormRun } from "../forms/form-run";
import { keepRequest } from "../forms/kept-fields";
import { uuid } from "../kit/ids";
import { isRecord, textOf } from "../kit/records";

export interface NewFolder {
  /** Also the id of the folder. */
  requestId: string;
  title: string;
  visibility: "private" | "public";
}

export interface FolderFormOptions {
  owner: string;
  create: (folder: NewFolder) => Promise<unknown>;
  /** Called with the text of each failure, and with "" when a new attempt begins. */
  tell: (text: string) => void;
}

const readVisibility = (value: unknown) => (value === "public" ? "public" : "private");

function readForm(value: unknown): NewFolder {
  if (!isRecord(value)) throw new Error("Сохранённое название папки не читается");
  const { requestId, title, visibility } = value;
  return {
    requestId: textOf(requestId) || uuid(),
    title: textOf(title).slice(0, 80),
    visibility: readVisibility(visibility),
  };
}

/** The device keeps the request's id: a repeat after a lost answer or a reload makes no second folder. */
export async function bindFolderForm(form: HTMLFormElement, { owner, create, tell }: FolderFormOptions): Promise<void> {
  const field = (name: string) => form.elements.namedItem(name) as HTMLInputElement | HTMLSelectElement;
  const valuesOf = (): NewFolder => ({
    requestId: field("requestId").value,
    title: field("title").value,
    visibility: readVisibility(field("visibility").value),
  });
  function fillForm(_: HTMLFormElement, values: NewFolder): void {
    for (const [name, value] of Object.entries(values)) field(name).value = value;
  }
  const clear = () => fillForm(form, { requestId: uuid(), title: "", visibility: "private" });

  clear();
  form.hidden = false;
  const { opened, submit } = keepRequest<NewFolder>(form, {
    owner,
    target: "highlight-folder",
    maxLength: 1_000,
    read: readForm,
    valuesOf,
    fillForm,
  });

  createFormRun(tell)(`#${form.id}`, async () => {
    tell("");
    await submit(create);
    clear();
  });
  await opened;
}
