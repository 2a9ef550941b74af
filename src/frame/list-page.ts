import { showListFailure } from "../forms/list-failure";
import { messageOf } from "../kit/records";
import { loadingText } from "../kit/screen-parts";
import type { OwnPage } from "./own-page";

/** Loads a page for the first time. A failure is shown in place of the content, with a button that tries again. */
export async function loadFirst(
  { content, status }: OwnPage,
  load: () => Promise<unknown>,
  isShown: () => boolean,
): Promise<void> {
  status(loadingText);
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

/** Fills a page with the data of one address. Returns the function that loads them again. */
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
