import { reportFault } from "../kit/faults";
import { showInstallHelp } from "./install-help";

/** The browser's own question, held back until somebody wants it. It can be asked once. */
interface InstallPrompt extends Event {
  prompt(): Promise<unknown>;
  userChoice: Promise<{ outcome: "accepted" | "dismissed" }>;
}

export interface WebInstallOptions {
  button: HTMLButtonElement;
  status: HTMLElement;
  help: HTMLElement;
  /** False where the web app is installed already, or another way is the better one. */
  isOffered: boolean;
}

/** The button that installs the web app, by the browser's question or by written steps. */
export function bindWebInstall({ button, status, help, isOffered }: WebInstallOptions): void {
  let saved: InstallPrompt | null = null;
  const explain = () => showInstallHelp({ navigator, status, help });

  window.addEventListener("beforeinstallprompt", (event) => {
    event.preventDefault();
    saved = event as InstallPrompt;
    if (isOffered) button.hidden = false;
  });
  window.addEventListener("appinstalled", () => {
    saved = null;
    button.hidden = true;
    status.textContent = "QUILBA установлен. Открывайте его с иконки на главном экране.";
  });

  button.onclick = async () => {
    if (button.disabled) return;
    const question = saved;
    saved = null;
    if (!question) return explain();
    button.disabled = true;
    try {
      await question.prompt();
      const { outcome } = await question.userChoice;
      if (outcome !== "accepted") return explain();
      status.textContent = "Установка подтверждена. Найдите QUILBA на главном экране.";
      button.hidden = true;
    } catch (error) {
      reportFault(error);
      explain();
    } finally {
      button.disabled = false;
    }
  };
}
