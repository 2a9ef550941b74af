/**
 * Starts the app: loads the offline client, then the app itself, then waits for the account. The data attributes of the
 * root element show the current phase. This script only replaces the placeholder, never a screen.
 *
 * It is a classic script, which can load modules only with `import()`.
 */
(() => {
  const placeholder = "Подключаем Квилба…";
  const started = performance.now();
  const root = document.documentElement;
  const main = document.querySelector<HTMLElement>("#main");
  let loaded = false;
  let phase = "offline";

  const elapsed = () => String(Math.round(performance.now() - started));
  const showsPlaceholder = () => ["", placeholder].includes(main?.textContent?.trim() ?? "");

  function showPhase(state: string): void {
    root.dataset.quilbaStartup = state;
    root.dataset.quilbaStartupMs = elapsed();
  }

  function enter(next: string): void {
    phase = next;
    showPhase(next);
  }

  function showRetry(): void {
    if (loaded || !main || !showsPlaceholder()) return;
    const box = document.createElement("div");
    box.className = "empty";
    box.setAttribute("role", "alert");
    const title = document.createElement("h2");
    title.textContent = "Не удалось загрузить QUILBA";
    const text = document.createElement("p");
    text.textContent =
      "Экран не загрузился. Проверьте соединение и повторите. Сохранённые переписки и черновики не удаляйте; переустановка без удаления данных выполняется через меню обновления";
    const button = document.createElement("button");
    button.className = "primary";
    button.type = "button";
    button.textContent = "Повторить загрузку";
    button.onclick = () => location.reload();
    box.append(title, text, button);
    main.replaceChildren(box);
  }

  if (main) {
    const observer = new MutationObserver(() => {
      if (showsPlaceholder() || main.querySelector('[aria-busy="true"]')) return;
      observer.disconnect();
      requestAnimationFrame(() => {
        root.dataset.quilbaFirstScreenMs = elapsed();
      });
    });
    observer.observe(main, { childList: true, subtree: true });
  }

  const slow = setTimeout(() => {
    showPhase(`slow-${phase}`);
    showRetry();
  }, 25_000);

  async function start(): Promise<void> {
    await import("../offline/offline-client");
    enter("interface");
    await import("./live");
    enter("account");
    await window.__quilbaBootReady;
    // the page is being replaced, for example by the sign-in
    if (showsPlaceholder()) return;
    loaded = true;
    clearTimeout(slow);
    enter("ready");
  }

  enter("offline");
  start().catch((error: unknown) => {
    clearTimeout(slow);
    showPhase(`failed-${phase}`);
    const name = error instanceof Error ? error.name : "";
    const known = ["TypeError", "SyntaxError", "ReferenceError", "TimeoutError"].includes(name) ? name : "Error";
    console.warn("QUILBA startup failed", phase, known);
    showRetry();
  });
})();
