import { html, type Markup } from "../kit/html";
import type { TopicPlace } from "./topic-records";

/** A button that opens another place of the topics panel, which listens for the press. */
export const placeButton = (place: TopicPlace, label: Markup | string, traits: Markup = html``): Markup =>
  html`<button type="button" data-topic-place="${JSON.stringify(place)}"${traits}>${label}</button>`;

/** Null when the press was on something else. */
export function pressedPlace(target: EventTarget | null): { button: HTMLElement; place: TopicPlace } | null {
  const button = target instanceof Element ? target.closest<HTMLElement>("[data-topic-place]") : null;
  return button && { button, place: JSON.parse(button.dataset.topicPlace ?? "{}") as TopicPlace };
}
