/**
 * Returns the function that finds the parts of a screen by their selectors. A missing one is a mistake in the code,
 * which fails here and by name instead of somewhere later.
 */
export const partsOf =
  <Usual extends Element = HTMLElement>(root: ParentNode) =>
  <Kind extends Element = Usual>(selector: string): Kind => {
    const part = root.querySelector<Kind>(selector);
    if (!part) throw new ReferenceError(`Nothing matches ${selector}`);
    return part;
  };
