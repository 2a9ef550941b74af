import { counted } from "../kit/formats";
import { elementOf, html } from "../kit/html";
import { animateFilm, type Film } from "./film";
import { boatFilm } from "./film-boat";
import { dotFilm } from "./film-dot";
import { seedFilm } from "./film-seed";

/** The page of the cartoons. None plays by itself, and never two at a time. */

const filmCard = ({ title, seconds, picture, lines }: Film) => html`<article class="film">
  <h2>${title}</h2><button class="icon-only" type="button" data-icon="refresh" title="Сначала" aria-label="Сначала: ${title}"></button>
  <button class="film-screen" type="button"><svg viewBox="0 0 320 200" aria-hidden="true">${picture}</svg><i class="film-time"></i></button>
  <div class="film-words">${lines.map(([, text]) => html`<p>${text}</p>`)}</div>
  <small>${counted(seconds, ["секунда", "секунды", "секунд"])}</small></article>`;

interface Player {
  pause(): void;
}
const players: Player[] = [];

function openPlayer(film: Film): void {
  const card = elementOf(filmCard(film));
  // only elements in the page can be animated
  document.querySelector("#films")?.append(card);
  const animations = animateFilm(card, film);
  const [clock] = animations;
  const screen = card.querySelector(".film-screen") as HTMLButtonElement;

  function showPlaying(isPlaying: boolean): void {
    card.classList.toggle("playing", isPlaying);
    screen.ariaLabel = `${isPlaying ? "Пауза" : "Смотреть"}: ${film.title}`;
  }

  function pause(): void {
    for (const animation of animations) if (animation.playState === "running") animation.pause();
    showPlaying(false);
  }

  function play(): void {
    for (const player of players) player.pause();
    // a film that has ended begins anew
    for (const animation of animations) animation.play();
    showPlaying(true);
    // the words to read aloud stand below the picture
    card.querySelector(".film-words")?.scrollIntoView({ block: "nearest" });
  }

  clock.onfinish = pause;
  screen.onclick = ({ detail }) => {
    if (clock.playState !== "running") play();
    // the second half of a double press would stop what has just begun
    else if (detail < 2) pause();
  };
  (card.querySelector("[data-icon=refresh]") as HTMLButtonElement).onclick = () => {
    for (const animation of animations) animation.currentTime = 0;
    play();
  };
  showPlaying(false);
  players.push({ pause });
}

window.quilbaBack = async () => location.replace("/interactive.html?tab=kids");
for (const film of [dotFilm, seedFilm, boatFilm]) openPlayer(film);
document.addEventListener("visibilitychange", () => {
  if (document.hidden) for (const player of players) player.pause();
});
