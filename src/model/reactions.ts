/** All reactions to a message, with their names, in the order in which they are offered. */
export const MESSAGE_REACTIONS: ReadonlyMap<string, string> = new Map([
  ["👍", "Нравится"],
  ["❤️", "Сердце"],
  ["😂", "Смешно"],
  ["😮", "Удивление"],
  ["😢", "Грустно"],
  ["🙏", "Спасибо"],
  ["🔥", "Огонь"],
  ["👎", "Не нравится"],
]);
