import { askServer, Refusal } from "./server-word";

export const needsInternet = "Для настройки уведомлений нужен интернет";
const signInFirst = "Войдите в аккаунт для подключения уведомлений";

/** Who is signed in: the server itself says so. */
export async function currentOwner(): Promise<string> {
  const { id } = await askServer("/api/me", { offline: needsInternet, refused: signInFirst }).catch(
    (error: unknown) => {
      const isRefused = error instanceof Refusal && error.message !== needsInternet;
      throw isRefused ? new Refusal(signInFirst, error.status) : error;
    },
  );
  if (typeof id === "string" && id) return id;
  throw new Refusal(signInFirst, 200);
}
