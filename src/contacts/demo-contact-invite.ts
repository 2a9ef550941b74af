import { openDialog } from "../kit/dialogs";
import { html } from "../kit/html";
import { isAbort } from "../kit/records";

/** Invites somebody who isn't a member yet, through the system's share dialog or through another messenger. */

/** Under the address in use: whoever is invited meets the same people there. */
export const quilbaInviteUrl = `${location.origin}/download.html`;

const shortText = "Присоединяйтесь к QUILBA";
const fullText = `${shortText} ${quilbaInviteUrl}`;

export interface InviteChannel {
  label: string;
  href: string;
}

export function inviteChannels(): InviteChannel[] {
  const [text, url, short] = [fullText, quilbaInviteUrl, shortText].map(encodeURIComponent);
  return [
    { label: "WhatsApp", href: `https://wa.me/?text=${text}` },
    { label: "Telegram", href: `https://t.me/share/url?url=${url}&text=${short}` },
    { label: "Почта", href: `mailto:?subject=${encodeURIComponent("Приглашение в QUILBA")}&body=${text}` },
    { label: "СМС через телефон", href: `sms:?body=${text}` },
  ];
}

const icons: Record<string, string> = { Почта: "mail", "СМС через телефон": "sms" };

export interface InviteOptions {
  /** The share function of the device. Without it, our own dialog opens at once. */
  device?: { share?: (data: ShareData) => Promise<void> };
  /** Whether the place that asked for the invitation still exists. */
  isCurrent?: () => boolean;
}

/** Returns the dialog, if one was opened. */
export async function shareQuilbaInvite({
  device = navigator,
  isCurrent = () => true,
}: InviteOptions = {}): Promise<HTMLDialogElement | undefined> {
  if (!isCurrent()) return undefined;
  if (typeof device.share === "function") {
    try {
      await device.share({ title: "QUILBA", text: shortText, url: quilbaInviteUrl });
      return undefined;
    } catch (error) {
      if (isAbort(error) || !isCurrent()) return undefined;
    }
  }
  return openDialog(html`<dialog class="sheet" aria-label="Пригласить в QUILBA">
    <h2>Как отправить приглашение?</h2>
    <p class="hint">Сообщение откроется в выбранном приложении. Перед отправкой выберите получателя. СМС может тарифицироваться оператором.</p>
    <div>${inviteChannels().map(
      ({ label, href }) =>
        html`<a class="choice" data-icon="${icons[label] ?? "chats"}" href="${href}"${href.startsWith("https:") && html` target="_blank" rel="noopener noreferrer"`}>${label}</a>`,
    )}</div>
    <button type="button" data-close aria-label="Закрыть">Закрыть</button></dialog>`);
}

/** The action of the header menu. */
export const openSection = () => ({
  actions: {
    async shareApp(): Promise<void> {
      await shareQuilbaInvite();
    },
  },
});
