import { ask } from "../kit/dialogs";
import { messageOf } from "../kit/records";
import { saveBlob } from "../media/save-blob";
import type { AddressBookContact } from "./address-book";
import type { ContactFields } from "./contact-book";
import { mountContactCountries } from "./contact-countries";
import { contactVcard } from "./demo-contact-book";

export interface ContactFormOptions {
  form: HTMLFormElement;
  tell: (text: string) => void;
  save: (fields: ContactFields) => Promise<AddressBookContact>;
  /** Settles when nothing can bring the form back with the saved values. */
  onSaved: (contact: AddressBookContact) => Promise<void>;
}

const written = ["id", "name", "phone", "email", "comment", "info"] as const;

const outcomes = {
  phone:
    "Контакт сохранён в демо QUILBA. Подготовлен файл контакта: откройте его на телефоне и подтвердите сохранение в телефонной книге.",
  quilba: "Сохранено только в демо QUILBA. Уведомления никому не отправлены.",
};

/** The form for a new or an existing entry. It is visible only while the user writes in it. */
export function mountContactForm({ form, tell, save, onSaved }: ContactFormOptions) {
  const field = (name: string) => form.elements.namedItem(name) as HTMLInputElement;
  const readFields = () => Object.fromEntries(new FormData(form)) as unknown as ContactFields;
  const scroller = form.parentElement as HTMLElement;
  /** The values when the form was opened, to notice changes. */
  let opened = "";
  /** Where the list was scrolled to and what had the focus when the form was opened. */
  let left: { top: number; pressed: Element | null } | null = null;
  mountContactCountries(form.elements.namedItem("phone_country") as HTMLSelectElement);

  function openForm(): void {
    opened = JSON.stringify(readFields());
    // the open form pushes the list down by its height
    left = { top: scroller.scrollTop - form.offsetHeight, pressed: document.activeElement };
    form.hidden = false;
    form.scrollIntoView({ block: "nearest" });
    field("name").focus();
  }

  function close(): void {
    // resetting a form doesn't clear hidden fields
    field("id").value = "";
    form.reset();
    form.hidden = true;
  }

  /** Closes the form and returns to the old place in the list, unless the user is already elsewhere. */
  function closeAndReturn(): void {
    const { activeElement, body } = document;
    const isHere = activeElement === body || form.contains(activeElement);
    close();
    if (!left || !isHere) return;
    scroller.scrollTop = left.top;
    if (left.pressed instanceof HTMLElement) left.pressed.focus({ preventScroll: true });
  }

  async function cancel(): Promise<void> {
    const isLost =
      JSON.stringify(readFields()) !== opened &&
      !(await ask({
        title: "Закрыть без сохранения?",
        text: "Введённые изменения не сохранятся.",
        yes: "Закрыть",
        no: "Вернуться",
        isHarmful: true,
      }));
    if (!isLost) closeAndReturn();
  }

  async function saveForm(isForPhone: boolean): Promise<void> {
    const fields = readFields();
    const saved = await save(fields);
    // the entry is saved now, even if the file for the phone can't be written
    closeAndReturn();
    await onSaved(saved);
    if (isForPhone) {
      const card = new Blob([contactVcard({ ...fields, ...saved })], { type: "text/vcard;charset=utf-8" });
      await saveBlob(card, "QUILBA-contact.vcf");
    }
    tell(isForPhone ? outcomes.phone : outcomes.quilba);
  }

  form.onsubmit = async (event) => {
    event.preventDefault();
    const { submitter } = event;
    const buttons = [...form.querySelectorAll("button")];
    for (const button of buttons) button.disabled = true;
    tell("");
    await saveForm(submitter instanceof HTMLButtonElement && submitter.value === "phone").catch((error: unknown) =>
      tell(messageOf(error)),
    );
    for (const button of buttons) button.disabled = false;
  };
  const button = form.querySelector<HTMLButtonElement>("[data-cancel]");
  if (button) button.onclick = cancel;

  return {
    add(): void {
      // an open form is kept, with what was already typed
      if (form.hidden) openForm();
      else field("name").focus();
    },
    edit(contact: AddressBookContact): void {
      for (const name of written) field(name).value = contact[name];
      openForm();
    },
    /** Closes the form of an entry that was deleted. */
    forget(id: string): void {
      if (field("id").value === id) close();
    },
  };
}
