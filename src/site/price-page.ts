/*
 * Wires the page once when it loads. Tabs and audience buttons both go through showSection, which
 * marks one tab and reveals its panel, while the calculator works on its own with quotePlacement.
 * No section is chosen here at the start, so the markup decides what is open first.
 */
import { openCalculator } from "./calculator";
import { quotePlacement } from "./placement-quote";
import { openTabsByArrows } from "./tab-arrows";

/** The price page: tabs for the parts of the service, a switch between companies and private people, and the calculator. */

const tabs = [...document.querySelectorAll<HTMLElement>("[data-section]")];
const audiences = [...document.querySelectorAll<HTMLElement>("[data-audience]")];
const audienceText = document.getElementById("audienceText") as HTMLElement;

function showSection(section: string): void {
  for (const tab of tabs) {
    const isChosen = tab.dataset.section === section;
    tab.ariaSelected = String(isChosen);
    // a phone has room for two tabs
    if (isChosen) tab.scrollIntoView({ block: "nearest", inline: "nearest" });
  }
  // A panel belongs to a tab when its id equals the tab's data-section; a section without such a
  // panel would hide all of them.
  for (const panel of document.querySelectorAll<HTMLElement>('[role="tabpanel"]')) panel.hidden = panel.id !== section;
}

for (const tab of tabs) tab.onclick = () => showSection(tab.dataset.section ?? "");
// The arrow keys click the neighbouring tab, so they rely on the onclick handlers set above.
openTabsByArrows(tabs);

for (const button of audiences)
  button.onclick = () => {
    const isBusiness = button.dataset.audience === "business";
    for (const other of audiences) other.ariaPressed = String(other === button);
    showSection(isBusiness ? "beauty" : "feed");
    audienceText.textContent = isBusiness
      ? "Открыт Tovenza для бизнеса и мастеров. Другие направления доступны во вкладках."
      : "Открыта общая рекламная лента. Другие направления доступны во вкладках.";
  };

openCalculator(quotePlacement);
