import type { Markup } from "../kit/html";
import type { BeautyPage } from "./beauty-page";
import { clients, messages, promotion } from "./crm-clients";
import { documentsPanel } from "./crm-documents";
import { journal, schedule } from "./crm-journal";
import { loyaltyPanel } from "./crm-loyalty";
import { materialsPanel } from "./crm-materials";
import { finance, salary, sales } from "./crm-money";
import { goods, goodsPrices, settings } from "./crm-prices";
import { tariffs } from "./crm-tariffs";
import type { CrmView } from "./crm-view";

/** The sections of the CRM in the order of its navigation, and the parts that each consists of. */

export interface CrmPage extends BeautyPage {
  /** What is on the screen. Whatever is saved belongs to the place that it names. */
  getView: () => CrmView;
}

export interface CrmPart {
  draw: (view: CrmView) => Markup;
  /** Says what the forms and buttons of the part do. Called once, before anything is drawn. */
  bind?: (page: CrmPage) => void;
}

export interface CrmSection {
  id: string;
  title: string;
  icon: string;
  parts: readonly CrmPart[];
  /** The section is there for people without an organisation, too. */
  isPublic?: true;
}

export const sections: readonly CrmSection[] = [
  { id: "journal", title: "Журнал записей", icon: "calendar", parts: [journal] },
  { id: "schedule", title: "График работы", icon: "term", parts: [schedule] },
  { id: "clients", title: "Клиенты", icon: "groups", parts: [clients, loyaltyPanel] },
  { id: "promotion", title: "Продвижение", icon: "channel", parts: [promotion] },
  { id: "messages", title: "Сообщения", icon: "chats", parts: [messages] },
  { id: "salary", title: "Зарплата", icon: "wallet", parts: [salary] },
  { id: "sales", title: "Продажи", icon: "chart", parts: [sales] },
  { id: "finance", title: "Финансы", icon: "price", parts: [finance] },
  { id: "products", title: "Товары", icon: "delivery", parts: [goods, materialsPanel, goodsPrices] },
  { id: "documents", title: "Документы", icon: "file", parts: [documentsPanel] },
  { id: "settings", title: "Настройки", icon: "tune", parts: [settings] },
  { id: "tariffs", title: "Тарифный план", icon: "list", parts: [tariffs], isPublic: true },
];
