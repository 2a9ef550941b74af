import type { ButtonActions } from "../app/button-actions";
import { onDemand } from "../kit/on-demand";
import { messageOf } from "../kit/records";
import { createInboxQueryMemory } from "./inbox-query-memory";
import type { InboxSearch, InboxSearchOptions, SearchedList } from "./inbox-search";

/** The search field above the chat list. The search itself is loaded when the field is first used. */
export function createInboxSearchField(options: InboxSearchOptions) {
  const { app, main } = options;
  const memory = createInboxQueryMemory();
  let search: InboxSearch | undefined;

  async function loadSearch(): Promise<InboxSearch> {
    const { createInboxSearch } = await onDemand(import("./inbox-search"));
    search ??= createInboxSearch(options);
    return search;
  }

  const textOf = (field: HTMLInputElement) => field.value.trim();

  async function searchFor(field: HTMLInputElement): Promise<void> {
    memory.save(app.getOwner(), textOf(field));
    try {
      (search ?? (await loadSearch())).follow(textOf(field));
    } catch (error) {
      app.notice(messageOf(error));
    }
  }

  /** "Найти" stands in the place of the field while that is hidden. */
  function showField(field: HTMLInputElement, isShown: boolean): void {
    field.hidden = !isShown;
    for (const button of main.querySelectorAll<HTMLElement>("[data-inbox-search]")) {
      if (button.id === "demoFindPerson") button.hidden = isShown;
      else button.ariaExpanded = String(isShown);
    }
  }

  const findField = () => main.querySelector<HTMLInputElement>("#chatSearch");

  const actions: ButtonActions = {
    inboxSearch() {
      const field = findField();
      if (!field) return;
      const isShown = Boolean(field.hidden);
      showField(field, isShown);
      if (isShown) field.focus();
      else field.value = "";
      void searchFor(field);
    },
    async inboxCatalogGroup(id) {
      await search?.openInboxCatalogResult(id);
    },
  };

  return {
    actions,

    /** Call it when the list is on the screen, for the first time or again. */
    enter(): void {
      const field = findField();
      if (!field) return;
      const text = memory.read(app.getOwner());
      field.oninput = () => searchFor(field);
      if (text !== textOf(field)) field.value = text;
      if (text) showField(field, true);
      if (search) void searchFor(field);
    },

    draw: (list: Element, wanted: SearchedList): number | null => search?.draw(list, wanted) ?? null,
  };
}
