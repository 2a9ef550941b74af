import { ask } from "../kit/dialogs";

/** Asks before an exit. */
export const confirmAccountExit = ({ message = "Вы действительно хотите выйти из аккаунта?" } = {}): Promise<boolean> =>
  ask({ title: "Подтверждение выхода", text: message, yes: "Выйти", isHarmful: true });
