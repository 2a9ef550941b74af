import { failureText } from "../kit/request-json";

export interface LeftForm {
  isCurrent: () => boolean;
  notice: (text: string, visibleMs?: number) => void;
  /** What has not been confirmed, and how to come back to it. */
  text: string;
}

export const longNoticeMs = 15_000;

const told = new WeakSet<Error>();

/** Whether somebody has learnt of this failure already. */
export const isTold = (error: unknown): boolean => error instanceof Error && told.has(error);

/**
 * Runs what a form sends. The form tells a failure itself as long as it is there; whoever has closed it learns it from a
 * notice, because he believes that all is sent.
 */
export async function tellWhenLeft<Result>(
  work: () => Promise<Result>,
  { isCurrent, notice, text }: LeftForm,
): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    if (!isCurrent()) {
      notice(`${text} ${failureText(error)}`, longNoticeMs);
      if (error instanceof Error) told.add(error);
    }
    throw error;
  }
}
