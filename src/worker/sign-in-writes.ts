/** The writes below /auth/, and what each can do to the account that the device belongs to. */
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
  /** These end a session that the request names: it may be the one in use. */
  "account-forget": "may sign out",
  "session-revoke": "may sign out",
  logout: "signs out",
} as const;

export type SignInEffect = (typeof signInWrites)[keyof typeof signInWrites];

const effects = new Map<string, SignInEffect>(Object.entries(signInWrites));

/** What a write to this path can do to the account; undefined for a write that isn't listed. */
export const signInEffect = (path: string): SignInEffect | undefined =>
  path.startsWith("/auth/") ? effects.get(path.slice("/auth/".length)) : undefined;
