const mediaInUse = 'dialog[open] [data-remote], [data-recording="1"], [aria-label="Завершить запись"]';

/** A call or a recording needs the line more than the preparation does. */
export const mediaPreparationAllowed = (page?: Document): boolean => !page?.querySelector(mediaInUse);
