/*
 * Links a reserve address to the signed-in account in two steps. `request` checks the consents and
 * the address, asks for a code, and keeps the account and address in `pending`, while the code
 * window keeps the challenge and its time; `verify` needs both and returns the confirmed address.
 * One request runs at a time. After the waits, a ticket tells whether the attempt was cancelled,
 * and the account is read again to see whether it has changed.
 */
import { createTickets } from "../kit/ticket";
import { type ConsentRecord, consentRecord, consentVersion } from "../model/consent-record";
import type { AuthCall } from "./auth-request";
import { readVerifyResult } from "./auth-verify-result";
import { createOtpWindow, type OtpWindowState } from "./otp-window";

/** The reserve address of an account. Once it is confirmed by a code, it can be used to recover the account. */

export function normalizeReserveEmail(value: unknown): string {
  // Anything but a string becomes empty and fails the pattern. The pattern wants a dot after the
  // "@", so "a@b" is refused, and allows no spaces, angle brackets or second "@".
  const email = typeof value === "string" ? value.trim().toLowerCase() : "";
  if (email.length > 254 || !/^[^\s@<>]+@[^\s@<>]+\.[^\s@<>]+$/.test(email))
    throw new Error("Укажите корректную резервную почту.");
  return email;
}

export interface ReserveEmailLinkOptions {
  call: AuthCall;
  /**
   * Reads the id of the signed-in account. It is compared before and after every request, because another tab may
   * have switched the account.
   */
  readOwner: () => Promise<string>;
  /** The main contact; the reserve address must be a different one. */
  primaryContact?: string;
  now?: () => number;
}

export interface ConfirmedEmail {
  confirmed: true;
  email: string;
}

export function createReserveEmailLink({ call, readOwner, primaryContact = "", now }: ReserveEmailLinkOptions) {
  const otp = createOtpWindow({ now });
  const attempts = createTickets();
  // Set only after the code window has accepted the reply, and cleared together with that window.
  let pending: { owner: string; email: string } | null = null;
  let busy = false;

  function drop(): void {
    pending = null;
    otp.reset();
  }

  // Callers check `busy` first. It is set before the work starts and released even when the work
  // fails, so an error never blocks the next try.
  async function alone<Result>(work: () => Promise<Result>): Promise<Result> {
    busy = true;
    try {
      return await work();
    } finally {
      busy = false;
    }
  }

  return {
    state: (): OtpWindowState => otp.refresh(),
    pauseContext: () => ({ email: pending?.email ?? "", challenge: otp.challenge }),
    /** Drops the requested code, and lets a running request fail. */
    cancel(): void {
      // The request itself isn't aborted; it fails at its next `isCurrent` check.
      attempts.expire();
      drop();
    },

    async request(
      address: string,
      { consents }: { consents: ConsentRecord },
    ): Promise<OtpWindowState & { pending: true; email: string }> {
      if (busy) throw new Error("Дождитесь предыдущего запроса.");
      const { version, terms, personalData } = consents;
      if (version !== consentVersion || terms !== true || personalData !== true)
        throw new Error("Для отправки кода подтвердите оферту и согласие на обработку данных.");
      return alone(async () => {
        // Taken before the first wait, so that a cancel during any later one is noticed.
        const current = attempts.take();
        const email = normalizeReserveEmail(address);
        if (email === primaryContact.trim().toLowerCase())
          throw new Error("Резервная почта должна отличаться от основного контакта.");
        const owner = await readOwner();
        if (!owner) throw new Error("Войдите в аккаунт перед привязкой почты.");
        // The earlier code is given up only here: a mistyped address or the main contact is
        // refused above and leaves it usable.
        drop();
        if (!current.isCurrent()) throw new Error("Привязка отменена.");
        const reply = await call("request", {
          channel: "email",
          contact: email,
          purpose: "link",
          consents: consentRecord(terms, personalData),
        });
        // The ticket is checked again after the owner is read, because a cancel can also arrive
        // during that wait.
        if (!current.isCurrent() || (await readOwner()) !== owner || !current.isCurrent())
          throw new Error("Аккаунт изменился. Почта не подтверждена.");
        // Throws on an unusable reply, and then `pending` stays null, so there is nothing to
        // verify.
        const state = otp.begin(reply);
        pending = { owner, email };
        return { ...state, pending: true, email };
      });
    },

    async verify(code: string): Promise<ConfirmedEmail> {
      if (busy) throw new Error("Дождитесь предыдущего запроса.");
      // A cancel sets `pending` to null during the waits below; this copy keeps the account and
      // address to compare with.
      const asked = pending;
      if (!asked) throw new Error("Сначала запросите код для резервной почты.");
      const { expired, codeLength } = otp.refresh();
      if (expired) throw new Error("Код истёк. Запросите новый.");
      const { challenge } = otp;
      if (!otp.accepts(challenge, code)) throw new Error(`Введите ${codeLength} цифры из письма.`);
      return alone(async () => {
        const current = attempts.take();
        // Checked before sending as well, so the code doesn't go out for an account that was
        // switched in the meantime.
        if ((await readOwner()) !== asked.owner || !current.isCurrent())
          throw new Error("Аккаунт изменился. Повторите привязку почты.");
        const result = readVerifyResult(await call("verify", { challenge, code }));
        const isSame = current.isCurrent() && (await readOwner()) === asked.owner && current.isCurrent();
        // After a refusal the code isn't dropped here, so the user can correct it while it is
        // still valid.
        if (!result.ok || result.pinRequired || !isSame)
          throw new Error("Подтверждение не получено. Почта пока не считается подключённой.");
        drop();
        return { confirmed: true, email: asked.email };
      });
    },
  };
}

export type ReserveEmailLink = ReturnType<typeof createReserveEmailLink>;
