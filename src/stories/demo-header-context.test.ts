/*
 * Tests the menu entry for the audience of statuses, and the form that stores the choice. The
 * first test drives the function that must hear of each route and then clicks the entry; the
 * second submits one open form under two accounts. Both work on a page that is rebuilt beforehand,
 * with the stored choices cleared.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { createModal } from "../shell/modal";
import { createDemoHeaderContext, openStoryAudience, storyAudience } from "./demo-header-context";

beforeEach(() => {
  localStorage.clear();
  document.body.innerHTML = `<details open><summary>Меню</summary><nav class="header-menu"><a href="#">Вход</a></nav></details><dialog><div></div></dialog>`;
});

test("the menu leads to the audience of statuses on their screen, and keeps everything else", () => {
  const openAudience = vi.fn();
  const follow = createDemoHeaderContext({ getOwner: () => "anna", openAudience });
  const menu = document.querySelector("details") as HTMLDetailsElement;
  const [entry] = document.querySelectorAll<HTMLElement>("[data-demo-context-menu]");
  const standing: (boolean | undefined)[] = [];
  for (const route of ["chats", "stories", "groups", "stories"]) {
    follow(route);
    // A change of route closes the menu, and what lies in a closed `details` isn't visible. So it
    // is opened again after each route, before visibility is asked.
    menu.open = true;
    expect(menu.querySelector("a")?.checkVisibility()).toBe(true);
    standing.push(entry?.checkVisibility());
  }
  expect(standing).toEqual([false, true, false, true]);
  entry?.querySelector("button")?.click();
  expect(openAudience).toHaveBeenCalledWith("anna");
  expect(menu.open).toBe(false);
  // the dialog gives the focus back to where it was opened
  expect(document.activeElement).toBe(menu.querySelector("summary"));
});

test("the choice is kept for one account, and only while that one is signed in", () => {
  const dialog = document.querySelector("dialog") as HTMLDialogElement;
  const notice = vi.fn();
  let owner = "anna";
  const app = { getOwner: () => owner, notice, modal: createModal(dialog, dialog.firstElementChild as HTMLElement) };
  const choose = () => {
    (dialog.querySelector("select") as HTMLSelectElement).value = "contacts";
    // `requestSubmit` fires the submit event that the form listens for; `submit` would skip it.
    dialog.querySelector("form")?.requestSubmit();
  };
  openStoryAudience(app, "anna");
  // The form was opened for Anna, so submitting it now must save nothing, for her or for Boris. It
  // stays usable: the same form saves once she is back.
  owner = "boris";
  choose();
  expect(storyAudience("anna")).toBe("all");
  owner = "anna";
  choose();
  expect([storyAudience("anna"), storyAudience("boris"), dialog.open]).toEqual(["contacts", "all", false]);
  expect(notice).toHaveBeenCalledWith("Аудитория новых Stories сохранена на этом устройстве.");
  // A stored value other than "contacts" reads as "all".
  localStorage.setItem("quilba-demo-story-audience:anna", "contacts_except");
  expect(storyAudience("anna")).toBe("all");
});
