import { fill, html, type Markup } from "../kit/html";
import { drawGame } from "./game-screen";

/** What all small games have in common: a task, a board, and a line that answers each press. */
export interface SmallGame {
  readonly board: HTMLElement;
  /** `colour` is that of the band beside the task. */
  ask(task: Markup, colour?: string): void;
  draw(board: Markup): void;
  /** Appears anew each time, also when it says the same again. */
  tell(text: string, next?: { label: string; go: () => void }): void;
  /** `act` gets the place of the pressed button on the board. */
  onPress(act: (place: number, event: MouseEvent) => void): void;
}

/** Each press leads to a new task: the second half of a double press would answer that one. */
export const isSecondPress = ({ detail }: MouseEvent): boolean => detail > 1;

/** A game in the common frame. `kind` names it for the style sheet. */
export const smallGame =
  (kind: string, play: (game: SmallGame) => void) =>
  (root: HTMLElement, back: () => void, title: string): (() => void) => {
    const part = (id: string) => root.querySelector(`#kids${id}`) as HTMLElement;

    function start(): void {
      drawGame(
        root,
        html`<section class="game ${kind}">
          <header><button id="kidsBack" data-icon="back" type="button">← Игры</button><h1>${title}</h1><button id="kidsRestart" data-icon="refresh" type="button" title="Заново">↻ Заново</button></header>
          <p id="kidsInstruction"></p>
          <div id="kidsBoard" class="game-board"></div>
          <p id="kidsFeedback" role="status"></p>
        </section>`,
      );
      const [instruction, board, feedback] = [part("Instruction"), part("Board"), part("Feedback")];
      part("Back").onclick = back;
      part("Restart").onclick = start;

      play({
        board,
        ask(task, colour = "") {
          fill(instruction, task);
          instruction.style.setProperty("--fill", colour);
        },
        draw: (items) => drawGame(board, items),
        tell(text, next) {
          const hadFocus = feedback.contains(document.activeElement);
          const button = next && html` <button class="primary" type="button">${next.label}</button>`;
          fill(feedback, html`${text && html`<span>${text}</span>`}${button}`);
          const onward = feedback.querySelector("button");
          if (next && onward) onward.onclick = next.go;
          if (hadFocus) board.focus({ preventScroll: true });
        },
        onPress(act) {
          board.onclick = (event) => {
            const place = [...board.children].findIndex((item) => item.contains(event.target as Node));
            if (board.children[place] instanceof HTMLButtonElement) act(place, event);
          };
        },
      });
    }

    start();
    return () => undefined;
  };
