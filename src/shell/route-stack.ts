/** The routes that the Back button returns to, oldest first. Another account begins with none. */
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
    /** Remembers `previous` when the user goes on to `next`. */
    push(previous: string, next: string): void {
      const stack = own();
      if (!owner || !previous || previous === next || stack.at(-1) === previous) return;
      stack.push(previous);
      if (stack.length > 40) stack.shift();
    },
    /** Follows the browser's own Back or Forward to `target`, and forgets the routes after it. */
    moveTo(target: string, current: string): void {
      const place = own().lastIndexOf(target);
      if (place >= 0) routes = routes.slice(0, place);
      else this.push(current, target);
    },
    /** Removes the last route and returns it. */
    pop: (): string => own().pop() ?? "chats",
  };
}
