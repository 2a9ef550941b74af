/*
 * Offers a card whose text is a placeholder at first, and fills it once the code for the installed
 * version has been loaded. Until then the links in the markup already work by themselves.
 */
import type { App } from "../app/app";
import { reportFault } from "../kit/faults";
import { html } from "../kit/html";

/** The card about versions on the overview. What it has to say depends on the device, and comes later. */
export const versionCard = html`<section class="card section-version">
    <h2 data-icon="refresh"><span class="glyph">↻ </span>Наш сайт и обновление версии</h2>
    <p data-installed-version>Определяем установленную версию…</p>
    <p data-available-version role="status"></p>
    <button class="secondary" type="button" data-version-check>Проверить обновление</button>
    <a class="primary" href="/android-update.html" data-version-action>Скачать Android</a>
    <p class="links"><a class="text-button" href="/home.html" target="_blank" rel="noopener" data-icon="out"><span class="glyph">↗ </span>Наш сайт</a>
      <a class="text-button" href="/download.html#ios">Установка на iPhone</a></p></section>`;

export async function fillVersionCard({ main, takeTicket }: App): Promise<void> {
  const card = main.querySelector<HTMLElement>(".section-version");
  // Taken before the wait for the module, so that a later check can tell whether the page has
  // moved on.
  const ticket = takeTicket();
  if (!card) return;
  const isCurrent = () => ticket.isCurrent() && card.isConnected;
  try {
    // Loaded on demand: a module that doesn't load ends in the same catch as a card that can't be
    // mounted.
    const { mountAppVersionCard } = await import("../install/app-version-card");
    if (isCurrent()) await mountAppVersionCard(card, { isCurrent });
  } catch (error) {
    // Reported even when the card is gone; only the message needs a card that still stands.
    reportFault(error);
    const installed = card.querySelector("[data-installed-version]");
    if (installed && isCurrent())
      installed.textContent = "Не удалось определить установленную версию. Откройте сведения о версии по ссылке ниже.";
  }
}
