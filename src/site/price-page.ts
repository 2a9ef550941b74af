import { quotePlacement } from "./placement-quote";

/** The price page: tabs for the directions, a switch for who asks, and the calculator. */

const part = <Kind extends HTMLElement = HTMLInputElement>(id: string) => document.getElementById(id) as Kind;
const tabs = [...document.querySelectorAll<HTMLElement>("[data-section]")];
const audiences = [...document.querySelectorAll<HTMLElement>("[data-audience]")];

function select(section: string): void {
  for (const tab of tabs) {
    const isChosen = tab.dataset.section === section;
    tab.ariaSelected = String(isChosen);
    // a phone shows two of them at a time
    if (isChosen) tab.scrollIntoView({ block: "nearest", inline: "nearest" });
  }
  for (const panel of document.querySelectorAll<HTMLElement>('[role="tabpanel"]')) panel.hidden = panel.id !== section;
}

for (const tab of tabs) tab.onclick = () => select(tab.dataset.section ?? "");

for (const button of audiences)
  button.onclick = () => {
    const isBusiness = button.dataset.audience === "business";
    for (const other of audiences) other.ariaPressed = String(other === button);
    select(isBusiness ? "beauty" : "feed");
    part("audienceText").textContent = isBusiness
      ? "Открыт Tovenza для бизнеса и мастеров. Другие направления доступны во вкладках."
      : "Открыта общая рекламная лента. Другие направления доступны во вкладках.";
  };

function quote(): void {
  const format = part("format").value;
  part("durationLabel").hidden = format !== "video";
  const line = quotePlacement({ format, days: Number(part("days").value), duration: Number(part("duration").value) });
  // it is read aloud: only when it says something new
  if (part("result").textContent !== line) part("result").textContent = line;
}

const form = part<HTMLFormElement>("quote");
form.noValidate = true;
form.oninput = quote;
form.onsubmit = (event) => {
  event.preventDefault();
  quote();
};
quote();
