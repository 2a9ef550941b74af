/** The rule for new events, which the form and the service both check. */
export const chatEventRule = "Укажите название, будущее начало и окончание позже начала";

/** Messages that announce an event begin with this text. */
export const chatEventPrefix = "Мероприятие: ";
