const isElement = (node: Node): node is HTMLElement => node.nodeType === Node.ELEMENT_NODE;

/**
 * What a `MutationObserver` has seen of the elements with this mark: those that came or went, and every element whose
 * attributes have changed. A new row in a list then costs a look at that row, not at the whole page.
 */
export function changedElements(records: readonly MutationRecord[], mark: string): Set<HTMLElement> {
  const markedIn = (node: Node) =>
    isElement(node) ? [...(node.matches(mark) ? [node] : []), ...node.querySelectorAll<HTMLElement>(mark)] : [];
  return new Set(
    records.flatMap(({ type, target, addedNodes, removedNodes }) =>
      type === "attributes" ? [target as HTMLElement] : [...addedNodes, ...removedNodes].flatMap(markedIn),
    ),
  );
}
