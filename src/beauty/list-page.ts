/*
 * Draws a list through `page.list` and offers a retry in its place until data has arrived once.
 */
import { showListFailure } from "../forms/list-failure";
import type { BeautyPage } from "./beauty-page";

/** A page that shows one thing of the server. Gives what reads it anew. */
export async function drawList<Data>(
  page: BeautyPage,
  options: Parameters<typeof page.list<Data>>[0],
): Promise<() => Promise<void>> {
  const { content, status, guarded } = page;
  let isShown = false;
  const list = page.list<Data>({
    ...options,
    show(data) {
      isShown = true;
      options.show(data);
    },
  });

  async function load(): Promise<void> {
    try {
      await list.refresh();
    } catch (error) {
      // With data on the screen, the caller gets the error, and the list isn't replaced by the
      // failure notice.
      if (isShown) throw error;
      showListFailure(content, error, () => guarded(load));
    }
  }

  status("Загружаем…");
  await load();
  status("");
  return load;
}
