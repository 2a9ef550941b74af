import { fill, html, type Markup } from "../kit/html";
import { drawGame } from "./game-screen";

/** The frame that all small games share: a task, a board, and a line that answers each press. */
export interface SmallGame {
  readonly board: HTMLElement;
  /** `colour` is that of the band beside the task. */
  ask(task: Markup, colour?: string): void;
  draw(board: Markup): void;
  /** Writes the line below the board. It appears anew each time, so that the same answer is noticed again. */
  tell(text: string, next?: { label: string; go: () => void }): void;
  /** `act` gets the place of the pressed button on the board. */
  onPress(act: (place: number, event: MouseEvent) => void): void;
}

/** The second half of a double press. It would answer the task that the first half has led to. */
export const isSecondPress = ({ detail }: MouseEvent): boolean => detail > 1;

/** A game in the common frame. `kind` names it for the style sheet. */
export const smallGame =
  (kind: string, play: (game: SmallGame) => void) =>
  (root: HTMLElement, back: () => void, title: string): (() => void) => {
    const part = (id: string) => root.querySelector(`#kids${id}`) as HTMLElement;

    function startGame(): void {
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
      part("Restart").onclick = startGame;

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

    startGame();
    return () => undefined;
  };
