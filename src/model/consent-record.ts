/** What the user has agreed to. It is sent with every request for a code and with every new account. */
export interface ConsentRecord {
  version: string;
  terms: boolean;
  personalData: boolean;
}

/** The version of the documents behind the two boxes (terms.html, personal-data-consent.html). */
export const consentVersion = "2026-10-13.2";

export const consentsNeeded = "Подтвердите отдельно условия сервиса и согласие на обработку персональных данных.";

export const consentRecord = (terms: boolean, personalData: boolean): ConsentRecord => ({
  version: consentVersion,
  terms,
  personalData,
});
