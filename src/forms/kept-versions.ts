import { elementOf, html } from "../kit/html";
import { messageOf } from "../kit/records";
import type { FormVersion } from "./form-draft";
import { openVersions } from "./version-list";

/** How a form offers the texts that other windows have left of it. */
export interface VersionsOffer<Value> {
  /** Shows the button that leads to them. */
  place: (button: HTMLElement) => void;
  /** The words by which somebody tells one version from another. */
  nameOf: (value: Value) => string;
  label?: string;
  title?: string;
  /** Shows how choosing has ended. */
  tell: (text: string) => void;
}

export interface OfferedVersions<Value> {
  versions: () => Promise<readonly FormVersion<Value>[]>;
  /** Puts a version into the form. `expected`: the current one, as somebody has seen it when he chose. */
  restore: (revision: string, expected?: string) => Promise<void>;
  /** Throws away a version that isn't the current one. */
  remove: (revision: string) => Promise<unknown>;
}

/** Puts the button below the fields of a form, or above a line in which one writes. */
export const placeIn =
  (form: HTMLFormElement) =>
  (button: HTMLElement): void =>
    form.matches(".message-form") ? form.before(button) : form.append(button);

/** Gives a function that shows the way to the versions, to be called once there are any. */
export function offerVersions<Value>(
  { versions, restore, remove }: OfferedVersions<Value>,
  { place, nameOf, label = "Сохранённые версии", title = label, tell }: VersionsOffer<Value>,
): () => void {
  const button = elementOf(html`<button class="text-button" type="button">${label}</button>`);

  async function openAll(): Promise<void> {
    const found = await versions();
    if (found.length === 0 || !button.isConnected) return;
    // none is current after the newest text was sent
    const current = found.find(({ isCurrent }) => isCurrent);
    const shown = found
      .map(({ revision, value, isCurrent }) => ({
        revision,
        text: nameOf(value),
        label: "Восстановить",
        remove: isCurrent ? undefined : () => remove(revision),
      }))
      .filter(({ text }) => text !== "");
    openVersions(title, shown, async (revision) => {
      await restore(revision, current?.revision);
      tell("Версия формы восстановлена. Другие копии сохранены.");
    });
  }
  button.onclick = () => openAll().catch((error: unknown) => tell(messageOf(error)));
  return () => place(button);
}
