/** How long a code for signing in is valid, in ms. */
export const codeLifeMs = 300_000;
