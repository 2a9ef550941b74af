/** An error that belongs to one field of a form, or to a group of fields: `createFormRun` shows it there. */
export class FieldError extends Error {
  constructor(
    message: string,
    readonly field: HTMLElement,
  ) {
    super(message);
  }
}
