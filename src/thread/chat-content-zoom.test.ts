/*
 * Sends made-up touch events to a scrollable message list and follows its scale and scroll offset
 * through one gesture after another. Each step builds on the scale and the offset that the step
 * before has left.
 */
import { expect, onTestFinished, test } from "vitest";
import { bindChatContentZoom } from "./chat-content-zoom";

test("two fingers on the messages enlarge them up to twice, with the same ones in view", () => {
  document.body.innerHTML = `<div class="messenger open"><section class="chat-space"><div id="messages" style="height: 100px; overflow: auto">
    <div style="height: 5000px"></div></div><form></form></section></div>`;
  const list = document.querySelector("#messages") as HTMLElement;
  const form = document.querySelector("form") as HTMLElement;
  // Ends the listeners on the document, which would else outlive the test.
  onTestFinished(bindChatContentZoom());
  list.scrollTop = 300;

  /** Fingers so many pixels apart; answers whether the browser was kept from a zoom of its own. */
  function touch(type: string, target: Element, ...places: number[]): boolean {
    const touches = places.map((clientX, identifier) => new Touch({ identifier, target, clientX, clientY: 0 }));
    const event = new TouchEvent(type, { touches, bubbles: true, cancelable: true });
    target.dispatchEvent(event);
    return event.defaultPrevented;
  }
  const zoom = () => list.style.getPropertyValue("--chat-content-zoom");

  expect(touch("touchstart", list, 0)).toBe(false);
  expect(touch("touchstart", list, 0, 100)).toBe(true);
  touch("touchmove", list, 0, 150);
  // The fingers go from 100 to 150 pixels apart, so the scale is 1.5 and the offset 300 * 1.5 =
  // 450.
  expect([zoom(), list.scrollTop]).toEqual(["1.5", 450]);
  touch("touchmove", list, 0, 900);
  expect([zoom(), list.scrollTop]).toEqual(["2", 600]);
  touch("touchend", list);
  // The lifted fingers have ended the gesture, so a move without a new start is left to the
  // browser.
  expect(touch("touchmove", list, 0, 10)).toBe(false);

  touch("touchstart", list, 0, 100);
  touch("touchmove", list, 0, 10);
  // This pinch starts at scale 2 and offset 600. 2 * 10 / 100 = 0.2 is raised to 1, and the offset
  // becomes 600 * 1 / 2 = 300.
  expect([zoom(), list.scrollTop]).toEqual(["1", 300]);
  touch("touchstart", form, 0, 100);
  touch("touchmove", form, 0, 200);
  expect(zoom()).toBe("1");
});
