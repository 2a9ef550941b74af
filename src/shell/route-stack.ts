/** The routes that one account came from, oldest first. Another account finds an empty one. */
export function createRouteStack(getOwner: () => string | null) {
  let owner: string | null = null;
  let routes: string[] = [];

  function own(): string[] {
    if (owner !== getOwner()) {
      owner = getOwner();
      routes = [];
    }
    return routes;
  }

  return {
    /** The user goes on from `previous` to `next`. */
    push(previous: string, next: string): void {
      const stack = own();
      if (!owner || !previous || previous === next || stack.at(-1) === previous) return;
      stack.push(previous);
      if (stack.length > 40) stack.shift();
    },
    /** The browser went to `target` by itself: what lay above it is no way back any more. */
    moveTo(target: string, current: string): void {
      const place = own().lastIndexOf(target);
      if (place >= 0) routes = routes.slice(0, place);
      else this.push(current, target);
    },
    /** Where Back leads. */
    pop: (): string => own().pop() ?? "chats",
  };
}
