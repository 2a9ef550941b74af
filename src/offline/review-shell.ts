/** Shows on the pages of the review build, which has a port of its own, how much of it is on the device. */
export function showReviewShell(): void {
  if (location.port !== "8769") return;
  import("./demo-shell-status-review")
    .then(({ mountDemoShellStatus }) => mountDemoShellStatus())
    .catch((error: unknown) => console.warn("The review shell is not checked", error));
}
