import { expect, test, vi } from "vitest";
import type { App, State } from "../app/app";
import { fill, html } from "../kit/html";
import { createGroupThreadAccess } from "./group-thread-access";

test("access that ends while the group is open takes everything protected off the screen, and only that", async () => {
  const pane = document.createElement("section");
  pane.id = "chatSpace";
  document.body.append(pane);
  const draw = () =>
    fill(
      pane,
      html`<header class="chat-head">Группа</header><div class="thread-tools"></div>
        <div id="messages"><article data-message-id="m1"><video src="data:video/mp4;base64,AAAA"></video></article></div>
        <form id="sendForm"><textarea id="messageInput">Черновик</textarea></form><div id="syncStatus"></div>`,
    );
  draw();
  const state = { me: { id: "me" }, route: "chats", chat: "g" } as State;
  const app = { state, getOwner: () => state.me?.id ?? null } as App;
  let denied = false;
  const access = { denied: vi.fn(async () => denied), unlock: async () => false };
  const closeConversation = vi.fn();
  const openChat = vi.fn(async () => draw());
  const { ensureGroupThreadAccess, followRows, reopen } = createGroupThreadAccess({
    app,
    access,
    closeConversation,
    openChat,
  });

  ensureGroupThreadAccess("me", "other");
  expect(access.denied).not.toHaveBeenCalled();
  ensureGroupThreadAccess("me", "g");
  ensureGroupThreadAccess("me", "g");
  await vi.waitFor(() => expect(access.denied).toHaveBeenCalledOnce());
  expect(access.denied).toHaveBeenCalledWith("me", "/api/thread?scope=group&target=g");

  const video = pane.querySelector("video") as HTMLVideoElement;
  denied = true;
  window.dispatchEvent(new Event("focus"));
  await vi.waitFor(() => expect(closeConversation).toHaveBeenCalledOnce());
  expect(pane.querySelector("#messages")?.childElementCount).toBe(0);
  expect(video.hasAttribute("src")).toBe(false);
  expect(pane.querySelector<HTMLElement>("#sendForm")?.hidden).toBe(true);
  expect(pane.querySelector<HTMLTextAreaElement>("#messageInput")?.value).toBe("Черновик");
  expect(pane.querySelector("#syncStatus")?.textContent).toContain("Срок доступа к группе закончился");

  // a page that was on its way does not watch the blank screen; a new opening is watched anew
  ensureGroupThreadAccess("me", "g");
  expect(access.denied).toHaveBeenCalledTimes(2);

  // the server's own clock may be a little behind; a renewal brings the group back into its list
  followRows("me", [{ id: "g" }]);
  expect(await reopen()).toBe(false);
  followRows("me", []);
  followRows("me", [{ id: "g" }]);
  expect(await reopen()).toBe(true);
  expect(openChat).toHaveBeenCalledExactlyOnceWith("g");
  ensureGroupThreadAccess("me", "g");
  await vi.waitFor(() => expect(closeConversation).toHaveBeenCalledTimes(2));
  pane.remove();
});
