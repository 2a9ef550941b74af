/** Tells whether an answer still counts. Take a ticket before waiting and check it after. */
export interface Ticket {
  isCurrent(): boolean;
}

export function createTickets(context: () => unknown = () => undefined): { take(): Ticket; expire(): void } {
  let newest = 0;
  return {
    take() {
      const number = ++newest;
      const at = context();
      return { isCurrent: () => number === newest && Object.is(at, context()) };
    },
    expire() {
      newest += 1;
    },
  };
}
