import { ask, type Question } from "../kit/dialogs";

/** Asks before an exit. */
export const confirmAccountExit = ({
  message = "Вы действительно хотите выйти из аккаунта?",
  finding,
}: { message?: string } & Pick<Question, "finding"> = {}): Promise<boolean> =>
  ask({ title: "Подтверждение выхода", text: message, yes: "Выйти", isHarmful: true, finding });
