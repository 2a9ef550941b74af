/** Take a ticket before waiting, look at it after: a newer one, or a changed context, makes it void. */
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
