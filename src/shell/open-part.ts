/** The buttons that close what lies open over a screen: the menu of the header, the search, a selection of messages. */
const closers = [
  ".header-actions[open] > summary",
  // beside a conversation only while somebody is in it
  '.messenger:is(:not(.open), :has(#chatSearch:focus)) #demoInboxSearchToggle[aria-expanded="true"]',
  '.messenger.open [data-selection="cancel"]:enabled',
].join();

export const isPartOpen = (): boolean => document.querySelector(closers) !== null;

/** Closes it, before Escape or Back does anything to the screen. False: nothing is open. */
export function closeOpenPart(): boolean {
  const closer = document.querySelector<HTMLElement>(closers);
  closer?.focus({ preventScroll: true });
  closer?.click();
  return closer !== null;
}
