/** Somebody may be writing in a dialog: whatever opens there by itself waits for that. */
export async function untilDialogsClose(): Promise<void> {
  for (;;) {
    const dialog = document.querySelector("dialog[open]");
    if (!dialog) return;
    await new Promise((closed) => dialog.addEventListener("close", closed, { once: true }));
  }
}
