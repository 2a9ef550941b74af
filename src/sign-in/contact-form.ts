import { FieldError, readField } from "../forms/field-error";
import { isNobodysPhone, readFullPhone } from "../kit/phone-number";
import { isRecord } from "../kit/records";
import { consentRecord, consentsNeeded } from "../model/consent-record";
import { authRetryKey } from "./login-choice";
import { part, say } from "./login-view";

export interface ContactFormOptions {
  /** Whether this contact has to wait for its next code. */
  isPaused: (key: string) => boolean;
  /** Called after a change of the contact, which may have other pauses. */
  onContact: () => void;
}

export type ContactPurpose = "login" | "recover" | "link";

const submitTexts: Record<string, string> = {
  callcheck: "Продолжить — позвонить самому",
  call: "Запросить входящий звонок",
};

/** The attributes of the field for an e-mail address and for a number. */
const fieldKinds = {
  email: { type: "email", autocomplete: "email", placeholder: "anna@example.ru", maxLength: 254 },
  phone: { type: "tel", autocomplete: "tel", placeholder: "+7 900 000-00-00", maxLength: 30 },
} as const;
const kindOf = (channel: string) => (channel === "email" ? "email" : "phone");

/** What somebody has typed, whatever the field asked for. Null when it may still become either. */
function kindTyped(text: string): "email" | "phone" | null {
  if (text.includes("@")) return "email";
  return /^[\s+\d().-]+$/.test(text) ? "phone" : null;
}

/** The form on the server's pages for the contact and the way to confirm it. */
export function createContactForm({ isPaused, onContact }: ContactFormOptions) {
  const form = part<HTMLFormElement>("start");
  const field = <Kind extends Element>(name: string) => form.querySelector(`[name="${name}"]`) as Kind;
  const channel = field<HTMLSelectElement>("channel");
  const contact = field<HTMLInputElement>("contact");
  const purpose = field<HTMLSelectElement>("purpose");
  const submit = form.querySelector('[type="submit"]') as HTMLButtonElement;
  const [terms, personalData] = [field<HTMLInputElement>("terms"), field<HTMLInputElement>("personalData")];
  const typed = { email: "", phone: "" };
  /** Null until the server has said which channels it offers. */
  let channels: Record<string, unknown> | null = null;
  let shownChannel = channel.value;
  /**
   * Set when the user has begun to fill the form, perhaps before this code had loaded. Then the channel isn't
   * changed.
   */
  let isTouched = contact.value !== "";
  let isPending = false;

  const key = () => authRetryKey(channel.value, contact.value);
  const isOffered = (name = channel.value) => !!channels?.[name];
  const canSend = () => !isPending && isOffered() && !isPaused(key());

  /** What the page says when the field can't be sent as it is. */
  function followContact(): void {
    const isMisplaced = kindOf(channel.value) === "email" && kindTyped(contact.value) === "phone";
    contact.title = isMisplaced
      ? "Это номер телефона, а не почта. Выберите выше другой способ: номер останется в поле."
      : "";
  }

  function update(): void {
    const kind = kindOf(channel.value);
    if (contact.autocomplete !== fieldKinds[kind].autocomplete) Object.assign(contact, fieldKinds[kind]);
    if (kind === "email" && contact.value.trim() === "+7") contact.value = "";
    if (kind === "phone" && !contact.value.trim()) contact.value = "+7";
    followContact();
    document.getElementById("phoneHint")?.toggleAttribute("hidden", kind === "email");
    say(
      "availability",
      !channels || isOffered() ? "" : "Этот способ пока недоступен. Выберите почту или другой подключённый способ.",
    );
    submit.disabled = !canSend();
    submit.textContent = submitTexts[channel.value] ?? "Получить код";
  }

  /** Switches the field to another kind of contact, and keeps what was typed for each kind. */
  function followChannel(): void {
    const before = kindOf(shownChannel);
    const now = kindOf(channel.value);
    typed[kindTyped(contact.value) ?? before] = contact.value;
    if (now !== before) contact.value = typed[now];
    shownChannel = channel.value;
    say("error", "");
    say("status", "");
    update();
    onContact();
  }
  channel.addEventListener("change", followChannel);
  contact.addEventListener("input", () => {
    followContact();
    onContact();
  });
  for (const touched of [channel, contact]) touched.addEventListener("input", () => (isTouched = true));

  return {
    update,
    key,
    canSend,
    isOffered,
    get channel() {
      return channel.value;
    },
    get contact() {
      return contact.value;
    },
    get purpose() {
      return purpose.value as ContactPurpose;
    },
    set purpose(value: ContactPurpose) {
      purpose.value = value;
    },
    focusContact: () => contact.focus(),
    focusChannel(): void {
      channel.focus();
      channel.scrollIntoView({ block: "center" });
    },
    get isTouched() {
      return isTouched;
    },
    setChannels(config: unknown): void {
      const offered = isRecord(config) ? config : {};
      channels = offered;
      const choices = [...channel.options].map((option) => option.value);
      const first = Object.keys(offered).find((name) => offered[name] && choices.includes(name));
      if (!isOffered() && first) {
        channel.value = first;
        shownChannel = first;
      }
      update();
    },
    /** Selects a channel as the user would. `value` replaces the typed contact. */
    choose(name: string, value?: string): void {
      channel.value = name;
      followChannel();
      if (value !== undefined) contact.value = value;
      update();
      onContact();
    },
    setPending(pending: boolean): void {
      isPending = pending;
      channel.disabled = pending;
      purpose.disabled = pending;
      contact.readOnly = pending;
      update();
    },
    /** Returns the values for the server. A phone number is also normalised in the field. */
    read() {
      if (channel.value !== "email") {
        if (kindTyped(contact.value) === "email")
          throw new FieldError(
            "Это почта, а не номер телефона. Выберите выше «Почта»: адрес останется в поле.",
            contact,
          );
        const phone = readField(contact, readFullPhone);
        if (isNobodysPhone(phone)) throw new FieldError("Проверьте номер: после +7 в нём десять цифр.", contact);
        contact.value = phone;
      }
      const missing = [terms, personalData].find(({ checked }) => !checked);
      if (missing) throw new FieldError(consentsNeeded, missing);
      const consents = consentRecord(terms.checked, personalData.checked);
      return { channel: channel.value, contact: contact.value, purpose: purpose.value, consents };
    },
  };
}

export type ContactForm = ReturnType<typeof createContactForm>;
