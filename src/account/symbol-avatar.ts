/*
 * Lets the user compose an avatar from a symbol and a background colour, and passes it on as a
 * JPEG. The canvas is both the preview and the source of the file: each change redraws it, and the
 * button encodes what it shows at that moment.
 */
import { fill, html } from "../kit/html";
import { messageOf } from "../kit/records";
import { jpegOf } from "../media/jpeg";
import type { AvatarChoice } from "./avatar-source";
import { photoSide } from "./profile-photo";

const symbols = ["🌸", "🦋", "🐱", "⭐", "🌻", "🦊", "💎"];

/** A picture for those who show no photo: a symbol on a colour. */
export function showSymbolAvatar({ view, tell, submit }: AvatarChoice): void {
  tell("Конструктор из символа и фона — без ИИ и отправки фотографии.");
  fill(
    view,
    html`<canvas class="round-photo" width="${photoSide}" height="${photoSide}"></canvas>
      <label>Символ<select>${symbols.map((symbol) => html`<option>${symbol}</option>`)}</select></label>
      <label>Цвет фона<input type="color" value="#bce7db"></label>
      <button class="primary" type="button">Выбрать аватарку</button>`,
  );
  const canvas = view.querySelector("canvas") as HTMLCanvasElement;
  const symbol = view.querySelector("select") as HTMLSelectElement;
  const ground = view.querySelector("input") as HTMLInputElement;
  const choose = view.querySelector("button") as HTMLButtonElement;

  function drawSymbol(): void {
    const picture = canvas.getContext("2d");
    if (!picture) return;
    picture.fillStyle = ground.value;
    // Covers the former symbol too, so it has to come before the text.
    picture.fillRect(0, 0, photoSide, photoSide);
    picture.font = "180px system-ui";
    picture.textAlign = "center";
    picture.textBaseline = "middle";
    // 160 is half of `photoSide`, and 165 lies slightly below the middle. Both, like the font
    // size, must follow if that side changes.
    picture.fillText(symbol.value, 160, 165);
  }

  drawSymbol();
  symbol.onchange = drawSymbol;
  ground.oninput = drawSymbol;
  choose.onclick = async () => {
    choose.disabled = true;
    try {
      submit(await jpegOf(canvas, "avatar.jpg"));
    } catch (error) {
      tell(messageOf(error));
      // Only a failure unlocks the button; after a success it stays locked, so the picture isn't
      // submitted twice.
      choose.disabled = false;
    }
  };
}
