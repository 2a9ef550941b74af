/**
 * The writes below /auth/, and what they can do to the account that this device belongs to. They prove who is there, so
 * they may try also while the server seems to be out of reach.
 */
const signInWrites = {
  request: "nothing",
  "phone-account-choice-cancel": "nothing",
  pin: "nothing",
  "pause-status": "nothing",
  verify: "signs in",
  "call-status": "signs in",
  "pin-verify": "signs in",
  "phone-account-choice": "signs in",
  "account-switch": "signs in",
  /** They name a session: it may be the one in use. */
  "account-forget": "may sign out",
  "session-revoke": "may sign out",
  logout: "signs out",
} as const;

export type SignInEffect = (typeof signInWrites)[keyof typeof signInWrites];

const effects = new Map<string, SignInEffect>(Object.entries(signInWrites));

/** Undefined for any other write. */
export const signInEffect = (path: string): SignInEffect | undefined =>
  path.startsWith("/auth/") ? effects.get(path.slice("/auth/".length)) : undefined;
