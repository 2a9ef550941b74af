import type { OwnProfile } from "../app/app";
import { html, type Markup } from "../kit/html";

/** Whoever hasn't said no takes messages and calls. */
export const isAllowed = (value: unknown) => value !== 0 && value !== false;

/** The fields that say who may write and call, for the profile and for everything that is answered in the same way. */
export const contactFields = (
  p: Partial<Pick<OwnProfile, "allow_messages" | "allow_calls">> = {},
): Markup => html`<fieldset><legend>Как со мной связаться</legend>
  <label><input name="allow_messages" type="checkbox"${isAllowed(p.allow_messages) && html` checked`}><span>Разрешить личные сообщения</span></label>
  <label><input name="allow_calls" type="checkbox"${isAllowed(p.allow_calls) && html` checked`}><span>Разрешить входящие аудио- и видеозвонки</span></label>
  <p class="hint">Эта настройка разрешает входящие звонки. Доступность связи показана в разделе «Звонки».</p></fieldset>`;
