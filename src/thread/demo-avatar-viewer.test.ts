/*
 * Clicks the photo button in the head of a conversation and checks when the viewer opens and what
 * closes it. Each test gets a new head and a newly installed viewer, and both are taken away
 * afterwards, so no listener or dialog reaches the next test. The viewer asks for the account
 * through a function, which lets a test change `owner` while a photo is open.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { elementOf, html } from "../kit/html";
import { installDemoAvatarViewer } from "./demo-avatar-viewer";

let owner: string;
let notices: string[];
let head: HTMLElement;
let uninstall: () => void;

const button = () => head.querySelector("button") as HTMLButtonElement;
const viewer = () => document.querySelector<HTMLDialogElement>(".photo-viewer");

/** Lays a photo over the initials, as the loader does. */
async function layPhoto(): Promise<string> {
  const canvas = document.createElement("canvas");
  const image = new Image();
  // The viewer accepts only photos with a `blob:` address, so the picture is made from a canvas.
  image.src = URL.createObjectURL(await new Promise<Blob>((done) => canvas.toBlob((blob) => blob && done(blob))));
  // Before decoding, the image may still have no width, and a click would bring the notice.
  await image.decode();
  button().append(image);
  return image.src;
}

beforeEach(() => {
  owner = "anna";
  notices = [];
  head = elementOf(html`<header class="chat-head"><button data-peer-avatar="boris">Б</button></header>`);
  document.body.append(head);
  uninstall = installDemoAvatarViewer({ getOwner: () => owner, notice: (text) => notices.push(text) });
});

afterEach(() => {
  // After the uninstaller case this is the second call, so ending twice must do no harm.
  uninstall();
  head.remove();
});

test("only a photo that has come is shown", async () => {
  button().click();
  expect(viewer()).toBeNull();
  expect(notices).toEqual(["Фотография пока не загружена или недоступна."]);
  const address = await layPhoto();
  button().click();
  expect(viewer()?.querySelector("img")?.src).toBe(address);
  expect(document.activeElement?.textContent).toBe("Закрыть");
});

for (const [way, close] of [
  ["its button", () => viewer()?.querySelector("button")?.click()],
  [
    "another account",
    () => {
      owner = "vera";
      // Changing `owner` tells nobody. The viewer compares accounts when the page's tree changes,
      // so an element is added.
      document.body.append(document.createElement("i"));
    },
  ],
  ["leaving the conversation", () => head.remove()],
  ["its uninstaller", () => uninstall()],
] as const) {
  test(`${way} closes the photo`, async () => {
    await layPhoto();
    button().click();
    close();
    await expect.poll(viewer).toBeNull();
    if (head.isConnected) expect(document.activeElement).toBe(button());
  });
}
