/** The parts of the header menu, between hairlines. */
export type MenuPart = "account" | "app" | "notifications" | "help";

/** The place for an entry of the header menu; null on a page without one. */
export const menuPart = (name: MenuPart, page: Document = document): Element | null =>
  page.querySelector(`[data-entries="${name}"]`) ?? page.querySelector(".header-menu");
