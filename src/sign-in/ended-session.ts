import { orElse } from "../kit/faults";
import { elementOf, html } from "../kit/html";
import { hasEndedSession } from "../store/offline-store";
import { part } from "./login-view";

/**
 * Says above the sign-in form why the page asks again: the session has ended without a sign-out here, as when it was
 * ended on another device.
 */
export async function explainEndedSession(): Promise<void> {
  if (!(await hasEndedSession().catch(orElse(false)))) return;
  part("start").prepend(
    elementOf(html`<p class="auth-card" role="status">Сеанс на этом устройстве завершён. Войдите снова.</p>`),
  );
}
