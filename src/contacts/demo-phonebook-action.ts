import type { PhonebookMember } from "./phonebook-batches";

/** What a row of the phone's address book says about its entry, and what its button does. */
export interface PhonebookRowAction {
  label: string;
  status: string;
  disabled: boolean;
  /** The button repeats the check. */
  retry: boolean;
  member: PhonebookMember | null;
}

export function phonebookAction(
  matches: ReadonlyMap<string, PhonebookMember | null>,
  key: string,
  isMatching: boolean,
): PhonebookRowAction {
  const member = matches.get(key);
  const open = { disabled: false, retry: false, member: null };
  if (member) return { ...open, label: "Написать", status: "Есть в QUILBA", member };
  if (member === null) return { ...open, label: "Пригласить", status: "Не найден в демоверсии" };
  if (isMatching) return { ...open, label: "Проверяем…", status: "Проверяем регистрацию в QUILBA", disabled: true };
  return { ...open, label: "Повторить проверку", status: "Не удалось проверить регистрацию", retry: true };
}
