import { onDemand } from "../kit/on-demand";
import { isNickname, type LoginChoice, readChoice } from "./login-choice";
import { part, say } from "./login-view";

type PhoneFormat = typeof import("../contacts/phone-format").formatPhoneInput;

export interface StartFormOptions {
  /** Whether a request is running or this contact has to wait. */
  isBlocked: (choice: LoginChoice) => boolean;
  fail: (error: unknown) => void;
  /** Called when the library for phone numbers has loaded, because the form may be complete now. */
  onReady: () => void;
}

/** The local service doesn't send codes to a phone but shows them in its terminal. */
const isLocal = /(^|\.)localhost$|^127\./.test(location.hostname);
const phoneHint = `Входящий звонок и СМС зависят от страны и оператора.${
  isLocal ? " В локальной проверке подключён только один тестовый ящик: коды появляются в терминале сервиса." : ""
}`;

/** The form for the contact to confirm. */
export function createStartForm({ isBlocked, fail, onReady }: StartFormOptions) {
  const nickname = part<HTMLInputElement>("nickname");
  const phone = part<HTMLInputElement>("phone");
  const email = part<HTMLInputElement>("email");
  const country = part<HTMLSelectElement>("country");
  const channel = part<HTMLSelectElement>("channel");
  const terms = part<HTMLInputElement>("terms");
  const personalData = part<HTMLInputElement>("personalData");
  const submit = part<HTMLButtonElement>("request");
  let channels: Record<string, unknown> = {};
  let formatPhone: PhoneFormat | null = null;

  /** Loads the library for phone numbers, which only users with a phone number need. */
  async function preparePhone(): Promise<void> {
    if (formatPhone) return;
    try {
      formatPhone = (await onDemand(import("../contacts/phone-format"))).formatPhoneInput;
      onReady();
    } catch (error) {
      fail(error);
    }
  }
  phone.addEventListener("focus", preparePhone);
  phone.addEventListener("input", preparePhone);

  function choice(): LoginChoice | null {
    const fields = {
      phone: phone.value,
      email: email.value,
      emailIsValid: email.validity.valid,
      country: country.value,
      channel: channel.value,
    };
    return readChoice(fields, (value, code) => {
      if (!formatPhone) throw new Error("not ready yet");
      return formatPhone(value, code);
    });
  }

  const isOffered = (name: string) => !!channels[name];
  const hasNickname = () => !nickname.required || isNickname(nickname.value);

  function missing(chosen: LoginChoice | null): string {
    if (phone.value.trim() && email.value.trim()) return "Оставьте одно поле: телефон или почту.";
    if (!chosen) return "Введите корректную почту или номер телефона.";
    if (!hasNickname()) return "Придумайте корректный уникальный @ник.";
    return terms.checked && personalData.checked ? "" : "Поставьте обе галочки, чтобы продолжить.";
  }

  return {
    choice,
    isOffered,
    /** Whether a code can be requested. */
    isComplete(): boolean {
      const chosen = choice();
      return chosen !== null && missing(chosen) === "" && isOffered(chosen.channel);
    },
    /** The nickname as it was typed, so that its owner recognises it. */
    nickname: () => nickname.value.trim(),
    setChannels(offered: Record<string, unknown>): void {
      channels = offered;
      for (const option of channel.options) option.disabled = !isOffered(option.value);
    },
    requireNickname(isRequired: boolean): void {
      nickname.required = isRequired;
      part("nicknameField").hidden = !isRequired;
      part("reserveRecommendation").hidden = !isRequired;
    },
    update(): void {
      if (email.value.trim()) channel.value = "email";
      else if (phone.value.trim() && channel.value === "email")
        channel.value = isOffered("callcheck") ? "callcheck" : "phone";
      const chosen = choice();
      const isAvailable = chosen !== null && isOffered(chosen.channel);
      const reason = missing(chosen);
      submit.disabled = reason !== "" || !isAvailable || isBlocked(chosen);
      submit.textContent = channel.value === "callcheck" ? "Позвонить" : "Получить код";
      say("requirements", reason);
      if (chosen && !isAvailable) say("availability", "Этот способ сейчас недоступен. Выберите другой.");
      else say("availability", phone.value.trim() ? phoneHint : "");
    },
  };
}
