import { FieldError, showFieldError } from "../forms/field-error";
import { agreesToLoseText } from "../kit/edited-forms";
import { messageOf } from "../kit/records";
import { saveBlob } from "../media/save-blob";
import { type AddressBookContact, readContact } from "./address-book";
import type { ContactFields } from "./contact-book";
import { mountContactCountries } from "./contact-countries";
import { contactVcard } from "./demo-contact-book";

export interface ContactFormOptions {
  form: HTMLFormElement;
  tell: (text: string) => void;
  /** Done when `follow` has heard what the address book holds now. */
  refresh: () => Promise<void>;
  save: (fields: ContactFields) => Promise<AddressBookContact>;
  /** Settles when nothing can bring the form back with the saved values. */
  onSaved: (contact: AddressBookContact) => Promise<void>;
}

const texts = ["name", "phone", "email", "comment", "info"] as const;

const outcomes = {
  phone:
    "Контакт сохранён в демо QUILBA. Подготовлен файл контакта: откройте его на телефоне и подтвердите сохранение в телефонной книге.",
  quilba: "Сохранено только в демо QUILBA. Уведомления никому не отправлены.",
};

/** The form for a new or an existing entry. It is visible only while the user writes in it. */
export function mountContactForm({ form, tell, refresh, save, onSaved }: ContactFormOptions) {
  const field = (name: string) => form.elements.namedItem(name) as HTMLInputElement;
  const readFields = () => Object.fromEntries(new FormData(form)) as unknown as ContactFields;
  const scroller = form.parentElement as HTMLElement;
  /** Where the list was scrolled to and what had the focus when the form was opened. */
  let left: { top: number; pressed: Element | null } | null = null;
  mountContactCountries(form.elements.namedItem("phone_country") as HTMLSelectElement);

  /** The entry as the address book had it when the form took it over; null for a new one. The draft keeps it, too. */
  const baseOf = () => readContact(JSON.parse(form.dataset.base || "null"));
  function setBase(contact: AddressBookContact | null): void {
    form.dataset.base = contact ? JSON.stringify(contact) : "";
  }

  function isEdited(): boolean {
    const base = baseOf();
    return !form.hidden && texts.some((name) => field(name).value !== (base?.[name] ?? ""));
  }

  function openForm(): void {
    // the open form pushes the list down by its height
    left = { top: scroller.scrollTop - form.offsetHeight, pressed: document.activeElement };
    form.hidden = false;
    form.scrollIntoView({ block: "nearest" });
    field("name").focus();
  }

  function close(): void {
    // resetting a form doesn't clear hidden fields
    field("id").value = "";
    setBase(null);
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
    if (!isEdited() || (await agreesToLoseText())) closeAndReturn();
  }

  async function saveForm(isForPhone: boolean): Promise<void> {
    // a form may have stood open for days, or come back from a draft
    if (field("id").value) await refresh();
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
    if (!field("phone").value.trim() && !field("email").value.trim())
      return showFieldError(new FieldError("Укажите телефон или почту.", field("phone")), form);
    const buttons = [...form.querySelectorAll("button")];
    for (const button of buttons) button.disabled = true;
    // a letter typed now would be neither sent nor kept
    form.inert = true;
    tell("");
    await saveForm(submitter instanceof HTMLButtonElement && submitter.value === "phone").catch((error: unknown) =>
      tell(messageOf(error)),
    );
    form.inert = false;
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
    async edit(contact: AddressBookContact): Promise<void> {
      if (isEdited()) {
        if (field("id").value === contact.id) return field("name").focus();
        if (!(await agreesToLoseText())) return;
        close();
      }
      field("id").value = contact.id;
      for (const name of texts) field(name).value = contact[name];
      setBase(contact);
      openForm();
    },

    /**
     * Takes over what has changed in the entry since the form was filled, but nothing in the place of what somebody has typed.
     * An entry that is gone becomes a new one.
     */
    follow(contacts: readonly AddressBookContact[]): void {
      const id = field("id").value;
      if (!id) return;
      const current = contacts.find((contact) => contact.id === id) ?? null;
      const base = baseOf();
      if (current && texts.every((name) => current[name] === base?.[name])) return;
      if (current && base) {
        for (const name of texts) if (field(name).value === base[name]) field(name).value = current[name];
        tell("Контакт изменён на другом устройстве. Форма дополнена новыми данными.");
      }
      if (!current) {
        field("id").value = "";
        tell("Этого контакта уже нет в адресной книге. Сохранение добавит его заново.");
      }
      setBase(current);
      // for the draft
      form.dispatchEvent(new Event("input"));
    },
    /** Closes the form of an entry that was deleted. */
    forget(id: string): void {
      if (field("id").value === id) close();
    },
  };
}
