import { DraftConflictError } from "../store/draft-store";

const newest = new WeakMap<HTMLFormElement, Promise<unknown>>();

/**
 * Follows how the newest text of a form is saved as a draft. While the device doesn't have it, closing the form asks first,
 * in spite of `data-draft`. Gives the saving back.
 */
export function followSaving<Result>(form: HTMLFormElement, saving: Promise<Result>): Promise<Result> {
  newest.set(form, saving);
  const mark = (isKept: boolean): void => {
    if (newest.get(form) === saving) form.toggleAttribute("data-unkept", !isKept);
  };
  void saving.then(
    () => mark(true),
    // a text that became a version beside a newer one is safe, too
    (error: unknown) => mark(error instanceof DraftConflictError),
  );
  return saving;
}
