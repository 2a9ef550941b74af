import type { PageApp } from "../app/app";
import { type FreshReadOptions, readFresh } from "../kit/fresh-read";
import { html, type Markup } from "../kit/html";
import { statusOf } from "../kit/records";

/** The records that a form opens with and writes back. Old copies can be read, but not saved. */
export interface FormReplies {
  /** One reply for each path; undefined where neither server nor device has one. */
  replies: unknown[];
  isFresh: boolean;
}

export async function readFormData(
  { api }: Pick<PageApp, "api">,
  owner: string,
  paths: readonly string[],
  options?: FreshReadOptions,
): Promise<FormReplies> {
  try {
    return { replies: await Promise.all(paths.map((path) => readFresh(path, owner, options))), isFresh: true };
  } catch (error) {
    const status = statusOf(error);
    if (status >= 400 && status < 500) throw error;
    const copies = await Promise.allSettled(paths.map((path) => api(path, undefined, owner)));
    const replies = copies.map((copy) => (copy.status === "fulfilled" ? copy.value : undefined));
    // without a single copy the form would be empty
    if (replies.every((reply) => reply === undefined)) throw error;
    return { replies, isFresh: false };
  }
}

/** The form of old copies: it can be read, and nothing in it can be changed. `retry` is the button that opens it anew. */
export const heldForm = (form: Markup, retry: Markup): Markup => html`<div class="held-form">
  <p class="hint" role="status">Сервер сейчас недоступен. Ниже — сохранённая копия: её можно прочитать, а изменить — когда связь вернётся.</p>
  ${retry}<fieldset disabled>${form}</fieldset></div>`;
