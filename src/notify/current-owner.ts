import { askServer, Refusal } from "./server-word";

export const needsInternet = "Для настройки уведомлений нужен интернет";
const signInFirst = "Войдите в аккаунт для подключения уведомлений";

/** Asks the server which account is signed in. */
export async function currentOwner(): Promise<string> {
  const words = { offline: needsInternet, refused: needsInternet };
  const { id } = await askServer("/api/me", words).catch((error: unknown) => {
    // a server error doesn't mean that nobody is signed in
    throw error instanceof Refusal && error.status < 500 ? new Refusal(signInFirst, error.status) : error;
  });
  if (typeof id === "string" && id) return id;
  throw new Refusal(signInFirst, 200);
}
