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
  /** Once it is done, nothing brings the form back with what was saved. */
  onSaved: (contact: AddressBookContact) => Promise<void>;
}

const written = ["id", "name", "phone", "email", "comment", "info"] as const;

const outcomes = {
  phone:
    "Контакт сохранён в демо QUILBA. Подготовлен файл контакта: откройте его на телефоне и подтвердите сохранение в телефонной книге.",
  quilba: "Сохранено только в демо QUILBA. Уведомления никому не отправлены.",
};

/** The form of an entry, new or old. It is there while somebody writes in it. */
export function mountContactForm({ form, tell, save, onSaved }: ContactFormOptions) {
  const field = (name: string) => form.elements.namedItem(name) as HTMLInputElement;
  const read = () => Object.fromEntries(new FormData(form)) as unknown as ContactFields;
  const scroller = form.parentElement as HTMLElement;
  /** What it held when it was opened. */
  let opened = "";
  /** Where the reader was then. */
  let left: { top: number; pressed: Element | null } | null = null;
  mountContactCountries(form.elements.namedItem("phone_country") as HTMLSelectElement);

  function show(): void {
    opened = JSON.stringify(read());
    // an open form stands above the list
    left = { top: scroller.scrollTop - form.offsetHeight, pressed: document.activeElement };
    form.hidden = false;
    form.scrollIntoView({ block: "nearest" });
    field("name").focus();
  }

  function close(): void {
    // a hidden field keeps its value when its form is reset
    field("id").value = "";
    form.reset();
    form.hidden = true;
  }

  /** Who is still here goes on where he was before. */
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
      JSON.stringify(read()) !== opened &&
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
    const fields = read();
    const saved = await save(fields);
    // from here on it is saved, whatever becomes of the file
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
      // what was begun is gone on with
      if (form.hidden) show();
      else field("name").focus();
    },
    edit(contact: AddressBookContact): void {
      for (const name of written) field(name).value = contact[name];
      show();
    },
    /** The entry is gone. */
    forget(id: string): void {
      if (field("id").value === id) close();
    },
  };
}
