/** How an arrow key moves what has the focus: one step to its side. Null for other keys, and for the browser's own. */
export function arrowStep(event: KeyboardEvent): { x: number; y: number } | null {
  const steps: Partial<Record<string, [number, number]>> = {
    ArrowLeft: [-1, 0],
    ArrowRight: [1, 0],
    ArrowUp: [0, -1],
    ArrowDown: [0, 1],
  };
  const step = steps[event.key];
  if (!step || event.altKey || event.ctrlKey || event.metaKey) return null;
  event.preventDefault();
  return { x: step[0], y: step[1] };
}
