/** Shows what has waited on this page for something that stands above it and is marked `data-expected`. */
export const showWaiting = (root: ParentNode = document): void =>
  root.querySelector("[data-expected]")?.removeAttribute("data-expected");
