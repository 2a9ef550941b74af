import { ask, type Question } from "../kit/dialogs";

/** Asks for a confirmation before signing out. */
export const confirmAccountExit = ({
  message = "Вы действительно хотите выйти из аккаунта?",
  ...more
}: { message?: string } & Pick<Question, "about" | "finding"> = {}): Promise<boolean> =>
  ask({ title: "Подтверждение выхода", text: message, yes: "Выйти", isHarmful: true, ...more });
