import { openTabsByArrows } from "./tab-arrows";

/** The catalogue of services: each audience sees its own ones, and those that are for everybody. */

const tabs = [...document.querySelectorAll<HTMLElement>("[data-audience]")];
const title = document.getElementById("audienceTitle") as HTMLElement;

function selectAudience(audience: string): void {
  const isBusiness = audience === "business";
  for (const tab of tabs) tab.ariaSelected = String(tab.dataset.audience === audience);
  title.textContent = isBusiness ? "Каталог для компаний и частных мастеров" : "Каталог для частных лиц";
  title.classList.toggle("business", isBusiness);
  for (const section of document.querySelectorAll<HTMLElement>("main > section")) {
    const heading = section.querySelector("h2")?.textContent ?? "";
    const isForBusiness =
      ["business-plans", "notification-plans"].includes(section.id) ||
      /Пакет 20|Тарифы компани|Уведомления о записи/.test(heading);
    const isForPeople = /QUILBA Plus|Бронирование услуги клиента/.test(heading);
    section.hidden = isBusiness ? isForPeople : isForBusiness;
  }
}

for (const tab of tabs) tab.onclick = () => selectAudience(tab.dataset.audience ?? "");
openTabsByArrows(tabs);
// a tab that was pressed while the page still loaded has the focus
selectAudience(tabs.find((tab) => tab === document.activeElement)?.dataset.audience ?? "personal");
