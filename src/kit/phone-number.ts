/** A telephone number as it is stored and sent: plus, country code, number, 8 to 15 digits in all (E.164). */
export const isPhoneNumber = (value: unknown): value is string =>
  typeof value === "string" && /^\+[1-9]\d{7,14}$/.test(value);
