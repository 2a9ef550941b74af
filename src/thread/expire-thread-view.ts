import { reportFault } from "../kit/faults";

/** Removes protected content from the screen of a conversation. Drafts, files and saved history stay on the device. */

const emptied = ["messages", "pinnedMessages", "attachmentPreview", "replyComposer", "legacyPendingNotice"];
const hidden = ["#sendForm", ".thread-tools", ".history-tools", "#chatEmojiPanel", ".draft-versions-strip"];

/** Makes a player release its file, which it does only when it loads again without an address. */
function release(player: HTMLMediaElement): void {
  const steps = [
    () => player.pause(),
    () => {
      player.srcObject = null;
    },
    () => player.removeAttribute("src"),
    () => {
      for (const source of player.querySelectorAll("source")) source.removeAttribute("src");
    },
    () => player.load(),
  ];
  for (const step of steps) {
    try {
      step();
    } catch (error) {
      reportFault(error);
      // the remaining steps must run nevertheless
    }
  }
}

export function expireThreadView(root: HTMLElement | null): void {
  if (!root) return;
  for (const player of root.querySelectorAll<HTMLMediaElement>("audio, video")) release(player);
  for (const id of emptied) root.querySelector(`#${id}`)?.replaceChildren();
  for (const selector of hidden) {
    const element = root.querySelector<HTMLElement>(selector);
    if (element) element.hidden = true;
  }
  const status = root.querySelector("#syncStatus");
  if (!status) return;
  status.textContent = "Срок доступа к группе закончился. Черновик сохранён. После продления откройте чат снова.";
  status.setAttribute("role", "status");
}
