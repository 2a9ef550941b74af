import { html } from "../kit/html";
import type { SmallGame } from "./small-game";
import { isMovable, isSolved, moveTile, scrambledTiles } from "./tile-rules";

/** A press that travels further is a drag and no tap. */
const tapPx = 12;

interface Drag {
  pointer: number;
  /** The button under the finger, and the number that it had when the finger came down. */
  button: HTMLElement;
  tile: number;
  x: number;
  y: number;
}

const isWithin = ({ left, right, top, bottom }: DOMRect, { clientX, clientY }: PointerEvent) =>
  clientX >= left && clientX <= right && clientY >= top && clientY <= bottom;

export function playTiles({ board, ask, draw, tell, onPress }: SmallGame): void {
  let tiles = scrambledTiles();
  let drag: Drag | null = null;
  /** The browser makes a click of every drag that ends where it began. */
  let wasDragged = false;

  const buttonAt = (place: number) => board.children[place] as HTMLElement;

  function drawTiles(): void {
    const button = (tile: number) =>
      tile === 0
        ? html`<button type="button" aria-label="Пустая клетка" disabled>·</button>`
        : html`<button type="button" aria-label="Клетка ${tile}" data-row="${Math.ceil(tile / 4)}">${tile}</button>`;
    draw(html`${tiles.map(button)}`);
  }

  /** `from`: where the tile is seen now. */
  function slideTile(place: number, from = buttonAt(place).getBoundingClientRect()): void {
    if (!isMovable(tiles, place)) return;
    const hadFocus = buttonAt(place) === document.activeElement;
    const target = buttonAt(tiles.indexOf(0));
    tiles = moveTile(tiles, place);
    drawTiles();
    // the focus of the keyboard goes with the tile
    if (hadFocus) target.focus({ preventScroll: true });
    const { left, top } = target.getBoundingClientRect();
    target.style.setProperty("--from", `${from.left - left}px ${from.top - top}px`);
    if (isSolved(tiles)) tell("Пятнашки собраны!");
  }

  /** Lays the dragged tile back and gives it; null when another pointer has dragged it. */
  function dropTile({ pointerId }: PointerEvent): Drag | null {
    const dropped = drag?.pointer === pointerId ? drag : null;
    if (dropped) drag = null;
    dropped?.button.removeAttribute("style");
    return dropped;
  }

  board.onpointerdown = (event) => {
    // one finger at a time
    if (drag?.button.hasPointerCapture(drag.pointer)) return;
    wasDragged = false;
    const place = [...board.children].indexOf(event.target as Element);
    if (event.button !== 0 || !isMovable(tiles, place)) return;
    const button = buttonAt(place);
    drag = { pointer: event.pointerId, button, tile: tiles[place] ?? 0, x: event.clientX, y: event.clientY };
    button.setPointerCapture(event.pointerId);
  };
  board.onpointermove = ({ pointerId, clientX, clientY }) => {
    if (drag?.pointer !== pointerId) return;
    drag.button.style.cssText = `translate: ${clientX - drag.x}px ${clientY - drag.y}px; z-index: 1; transition: none`;
  };
  board.onpointerup = (event) => {
    const from = drag?.button.getBoundingClientRect();
    const dropped = dropTile(event);
    if (!dropped) return;
    wasDragged = Math.abs(event.clientX - dropped.x) + Math.abs(event.clientY - dropped.y) > tapPx;
    // the keyboard may have moved the gap meanwhile
    const gap = buttonAt(tiles.indexOf(0)).getBoundingClientRect();
    if (wasDragged && isWithin(gap, event)) slideTile(tiles.indexOf(dropped.tile), from);
  };
  board.onpointercancel = dropTile;
  board.onlostpointercapture = dropTile;

  onPress((place, { detail }) => {
    if (!wasDragged || detail === 0) slideTile(place);
  });
  ask(html`Передвигай соседнюю с пустой клетку. Собери числа по порядку.`);
  drawTiles();
}
