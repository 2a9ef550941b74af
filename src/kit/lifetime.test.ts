/*
 * Sends the same two events before and after the end of a lifetime, and collects what its
 * listeners hear in one array. The type checker tests the rest through the lines that expect an
 * error.
 */
import { expect, test } from "vitest";
import { announce } from "./announce";
import { createLifetime } from "./lifetime";

test("what a lifetime listens to ends with it, and only events that exist can be named", () => {
  const life = createLifetime();
  const heard: string[] = [];
  life.listen(window, ["quilba-local-network", "focus"], ({ type }) => heard.push(type));
  life.listen(window, "quilba-local-network", ({ detail }) => heard.push(`offline: ${detail.offline}`));
  // @ts-expect-error the document has no such event
  life.listen(document, "quilba-local-network", () => heard.push("document"));
  const send = () => {
    announce(window, "quilba-local-network", { offline: true });
    window.dispatchEvent(new Event("focus"));
  };
  send();
  life.end();
  send();
  // Listeners of one event run in the order they were added, hence the name before the detail. The
  // second `send` adds nothing.
  expect(heard).toEqual(["quilba-local-network", "offline: true", "focus"]);
  // @ts-expect-error it says whether there is a network
  announce(window, "quilba-local-network");
});
