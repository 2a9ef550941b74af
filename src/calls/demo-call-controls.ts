/*
 * Produces the markup of the call buttons and changes their look while a call runs. `callControl`
 * finds a control's drawing through `symbolOf`, so several controls can share one, and a reason in
 * `missing` turns the button into a disabled one with that reason as its title. `missingControls`
 * fills the places of what a call lacks: sharing and adding people always, speaker and video only
 * when the flags say so. `labelControl` and `crossOut` work on buttons already on the page and
 * rely on the `span` and `svg` that `callControl` puts there.
 */
import { html, type Markup } from "../kit/html";
import { callShapes } from "./call-icons";

/** SVG paths for a viewBox of 24 × 24. */
const symbols = {
  speaker:
    "M3.75 10.25v3.5c0 .7.55 1.25 1.25 1.25h2.75l5.25 4V5L7.75 9H5c-.7 0-1.25.55-1.25 1.25zM16 9.25a4 4 0 0 1 0 5.5M18.5 6.5a7.75 7.75 0 0 1 0 11",
  video: callShapes.video,
  mute: "M12 3.5a3 3 0 0 1 3 3V11a3 3 0 0 1-6 0V6.5a3 3 0 0 1 3-3zM5.75 11.25a6.25 6.25 0 0 0 12.5 0M12 17.5v3M9 20.5h6",
  end: "M2.5 14.75v-1.5C2.5 10.1 6.7 7.75 12 7.75s9.5 2.35 9.5 5.5v1.5c0 .8-.6 1.4-1.4 1.4h-3.2c-.65 0-1.2-.45-1.3-1.1l-.4-2.2c-2.1-.6-4.3-.6-6.4 0l-.4 2.2c-.1.65-.65 1.1-1.3 1.1H3.9c-.8 0-1.4-.6-1.4-1.4z",
  accept: callShapes.audio,
  minimize: "m6.5 9.5 5.5 5.5 5.5-5.5",
  photo:
    "M3.75 9.5A2.5 2.5 0 0 1 6.25 7h1.5L9.1 5h5.8l1.35 2h1.5a2.5 2.5 0 0 1 2.5 2.5v7a2.5 2.5 0 0 1-2.5 2.5H6.25a2.5 2.5 0 0 1-2.5-2.5zM12 9.65a3.25 3.25 0 1 0 0 6.5 3.25 3.25 0 0 0 0-6.5z",
  noise: "M4.5 10.25v3.5M8.25 7v10M12 4.25v15.5M15.75 8.5v7M19.5 10.75v2.5",
  share:
    "M8 8H6a2.25 2.25 0 0 0-2.25 2.25v7A2.25 2.25 0 0 0 6 19.5h12a2.25 2.25 0 0 0 2.25-2.25v-7A2.25 2.25 0 0 0 18 8h-2M12 14.5V4M8.75 7.25 12 4l3.25 3.25",
  people:
    "M10 4.25a3.75 3.75 0 1 0 0 7.5 3.75 3.75 0 0 0 0-7.5zM3.5 19.5c.4-3.5 3-5.5 6.5-5.5 1.7 0 3.2.5 4.3 1.3M18 14.5v6M15 17.5h6",
};

/** The symbol of each control, by the attribute that names the control. */
const symbolOf = {
  accept: "accept",
  reject: "end",
  end: "end",
  mute: "mute",
  camera: "video",
  "switch-camera": "photo",
  "upgrade-video": "video",
  noise: "noise",
  minimize: "minimize",
  speaker: "speaker",
  "demo-speaker": "speaker",
  "demo-video": "video",
  "demo-share": "share",
  "demo-people": "people",
} satisfies Record<string, keyof typeof symbols>;

/**
 * `satisfies` checks the symbol names but keeps the exact keys, so a control added to `symbolOf`
 * is accepted here without a second list.
 */
export type CallControl = keyof typeof symbolOf;

/** A control: a symbol above its label. `missing` explains why it can't be used. */
export const callControl = (name: CallControl, label: string, accessibleName = label, missing = ""): Markup =>
  html`<button class="demo-call-control" type="button" data-${name} aria-label="${accessibleName}"${missing && html` title="${missing}" disabled`}><svg class="demo-call-symbol" viewBox="0 0 24 24" aria-hidden="true"><path d="${symbols[symbolOf[name]]}"/></svg><span>${label}</span></button>`;

/**
 * The label is passed twice because the reason is the fourth parameter and the accessible name
 * before it has to be given.
 */
const missingControl = (name: CallControl, label: string, why: string) => callControl(name, label, label, why);

/** Controls that this call doesn't offer. They keep their place, disabled, so that nobody searches for them. */
export const missingControls = ({ hasVideo, hasSpeaker }: { hasVideo: boolean; hasSpeaker: boolean }): Markup =>
  html`${missingControl("demo-share", "Поделиться экраном", "Демонстрация экрана пока не подключена в демо")}${missingControl(
    "demo-people",
    "Добавить участника",
    "Групповые звонки пока не подключены в демо",
  )}${!hasSpeaker && missingControl("demo-speaker", "Динамик", "Выбор динамика на этом устройстве недоступен")}${
    !hasVideo &&
    missingControl("demo-video", "Видео", "Видео можно включить после соединения, если доступно обоим участникам")
  }`;

/** Changes the label of a control. */
export function labelControl(button: HTMLElement, label: string): void {
  // The accessible name takes precedence over the visible text for screen readers, so both have to
  // change together.
  button.ariaLabel = label;
  const text = button.querySelector("span");
  // Text that is already right isn't written again, which spares the page a needless change when
  // this is called repeatedly.
  if (text && text.textContent !== label) text.textContent = label;
}

/** Crosses the symbol out while the control is off. */
export function crossOut(button: HTMLElement, isOff: boolean): void {
  // Set even if the button has no symbol, so the state can be read from the button itself.
  button.dataset.mediaState = isOff ? "off" : "on";
  const symbol = button.querySelector("svg");
  const mark = symbol?.querySelector("[data-off-mark]");
  if (!isOff) mark?.remove();
  // Makes repeated calls harmless: off, off, on adds one line, leaves it, then removes it.
  if (!symbol || !isOff || mark) return;
  // An SVG path needs its namespace; one made with `createElement` would be an unknown HTML
  // element and not be drawn.
  const line = document.createElementNS("http://www.w3.org/2000/svg", "path");
  line.dataset.offMark = "";
  line.setAttribute("d", "M3 3l18 18");
  // Appended last, so the line is painted over the symbol.
  symbol.append(line);
}
