import { quotePlacement } from "./placement-quote";
import { openTabsByArrows } from "./tab-arrows";

/** The price page: tabs for the parts of the service, a switch between companies and private people, and the calculator. */

const part = <Kind extends HTMLElement = HTMLInputElement>(id: string) => document.getElementById(id) as Kind;
const tabs = [...document.querySelectorAll<HTMLElement>("[data-section]")];
const audiences = [...document.querySelectorAll<HTMLElement>("[data-audience]")];

function showSection(section: string): void {
  for (const tab of tabs) {
    const isChosen = tab.dataset.section === section;
    tab.ariaSelected = String(isChosen);
    // a phone has room for two tabs
    if (isChosen) tab.scrollIntoView({ block: "nearest", inline: "nearest" });
  }
  for (const panel of document.querySelectorAll<HTMLElement>('[role="tabpanel"]')) panel.hidden = panel.id !== section;
}

for (const tab of tabs) tab.onclick = () => showSection(tab.dataset.section ?? "");
openTabsByArrows(tabs);

for (const button of audiences)
  button.onclick = () => {
    const isBusiness = button.dataset.audience === "business";
    for (const other of audiences) other.ariaPressed = String(other === button);
    showSection(isBusiness ? "beauty" : "feed");
    part("audienceText").textContent = isBusiness
      ? "Открыт Tovenza для бизнеса и мастеров. Другие направления доступны во вкладках."
      : "Открыта общая рекламная лента. Другие направления доступны во вкладках.";
  };

function showPrice(): void {
  const format = part("format").value;
  part("durationLabel").hidden = format !== "video";
  const line = quotePlacement({ format, days: Number(part("days").value), duration: Number(part("duration").value) });
  // a screen reader reads every change aloud, so the text changes only when the price does
  if (part("result").textContent !== line) part("result").textContent = line;
}

const form = part<HTMLFormElement>("quote");
form.noValidate = true;
form.oninput = showPrice;
form.onsubmit = (event) => {
  event.preventDefault();
  showPrice();
};
showPrice();
