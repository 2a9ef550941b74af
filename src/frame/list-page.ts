import { showListFailure } from "../forms/list-failure";
import { messageOf } from "../kit/records";
import type { OwnPage } from "./own-page";

/** The first reading of a page: as long as nothing is there, a failure stands in its place, with a way to try again. */
export async function loadFirst(
  { content, status }: OwnPage,
  load: () => Promise<unknown>,
  isShown: () => boolean,
): Promise<void> {
  status("Загружаем…");
  const begin = (): Promise<void> =>
    load().then(
      () => status(""),
      (error: unknown) => {
        status(isShown() ? messageOf(error) : "", isShown());
        if (!isShown()) showListFailure(content, error, begin);
      },
    );
  await begin();
}

/** A page that shows one thing of the server. Gives what reads it anew. */
export async function drawList<Data>(
  page: OwnPage,
  options: Parameters<typeof page.list<Data>>[0],
): Promise<() => Promise<void>> {
  let isShown = false;
  const { refresh } = page.list<Data>({
    ...options,
    show(data) {
      isShown = true;
      options.show(data);
    },
  });
  await loadFirst(page, refresh, () => isShown);
  return refresh;
}
