/** What a record of a salon's office can be, with the words for it. The service takes the same values. */

export const visitStatuses = [
  ["confirmed", "Записан"],
  ["done", "Выполнен"],
  ["cancelled", "Отменён"],
  ["no_show", "Не пришёл"],
] as const;

export const resourceKinds = [
  ["room", "Кабинет"],
  ["equipment", "Оборудование"],
] as const;

export const promotionStatuses = [
  ["draft", "Черновик"],
  ["active", "Действует"],
  ["finished", "Завершена"],
] as const;
