/** What the form of an event and the service hold to. */
export const chatEventRule = "Укажите название, будущее начало и окончание позже начала";

/** By this beginning a conversation knows the message that announces one. */
export const chatEventPrefix = "Мероприятие: ";
