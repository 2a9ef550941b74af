/*
 * Builds two writing games from one list of words and hints. The shared part draws a task with a
 * field and a button, compares what was typed with the answer, and goes on to another task only
 * when it is right. Each game supplies just a function that makes a random task.
 */
import { html, type Markup } from "../kit/html";
import { pick } from "./chance";
import { isSecondPress, type SmallGame } from "./small-game";

/** Games that are answered in writing. */

const words = [
  ["КОТ", "Домашний любимец, который мяукает"],
  ["ДОМ", "Здание, где живут"],
  ["ЛЕС", "Много деревьев вместе"],
  ["СНЕГ", "Белые хлопья зимой"],
  ["РЕКА", "Вода, которая течёт"],
  ["КНИГА", "В ней читают истории"],
] as const;

interface Task {
  text: Markup;
  /** A hint: several letters fit "К_Т", but only one fits the hint, too. */
  clue?: string;
  /**
   * Must be in capitals, because the typed text is turned into capitals before the comparison.
   */
  answer: string;
}

const writing =
  (label: string, newTask: () => Task) =>
  ({ board, ask, draw, tell, onPress }: SmallGame): void => {
    let task: Task;
    // Looked up at each use, because every new task draws the board again.
    const field = () => board.querySelector("input") as HTMLInputElement;

    function nextTask(): void {
      task = newTask();
      ask(task.text);
      draw(
        html`${task.clue && html`<p id="kidsClue">${task.clue}</p>`}<input maxlength="20" autocomplete="off" spellcheck="false" aria-label="${label}" aria-describedby="kidsInstruction kidsClue"><button class="primary" type="button">Проверить</button>`,
      );
      field().value = "";
    }

    function checkAnswer(): void {
      // Spaces around the answer and small letters don't matter: " о " counts as "О".
      const isRight = field().value.trim().toLocaleUpperCase("ru") === task.answer;
      tell(isRight ? "Верно!" : "Попробуй ещё раз. Можно попросить взрослого помочь.");
      // Comes after the praise, which stays below the board since nextTask writes nothing there.
      if (isRight) nextTask();
    }

    onPress((_, event) => {
      // The second click would check the empty field of the next task and replace the praise with
      // a request to try again.
      if (!isSecondPress(event)) checkAnswer();
    });
    // Only Enter in the field counts, as Enter on the button already makes a click. A held key is
    // ignored, or it would go on to answer the next task.
    board.onkeydown = ({ key, target, repeat }) => {
      if (key === "Enter" && target === field() && !repeat) checkAnswer();
    };
    nextTask();
  };

export const playLetter = writing("Пропущенная буква", () => {
  const [word, clue] = pick(words);
  // For "КОТ" and place 1 the task shows "К_Т" and the answer is "О".
  const missing = pick([...[...word].keys()]);
  return {
    text: html`Какая буква пропущена? <b>${word.slice(0, missing)}_${word.slice(missing + 1)}</b>`,
    clue,
    answer: word.charAt(missing),
  };
});

/**
 * The hint is itself the task here, so no separate clue is given.
 */
export const playWord = writing("Ответ", () => {
  const [answer, clue] = pick(words);
  return { text: html`${clue}`, answer };
});
