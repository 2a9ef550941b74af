import { readPhoneNames } from "../contacts/phone-names";
import { withDeadline } from "../kit/deadline";
import { openDialog } from "../kit/dialogs";
import { orElse } from "../kit/faults";
import { html } from "../kit/html";
import { whenOnline } from "../offline/connectivity";
import { loadSnapshots } from "../store/offline-store";
import { callContacts } from "./call-contacts";
import { keptSimPhone, simPhoneUri } from "./sim-phone";

/** Without the internet, the phone can still dial a person whose number is in one of the user's address books. */

const lookUpMs = 1200;

/** A number for this member that is stored on this device, or null. */
async function readOfflineSimPhone(owner: string, peer: string, isCurrent: () => boolean): Promise<string | null> {
  const [{ records }, deviceContacts] = await Promise.all([
    loadSnapshots(owner, ["/api/address-book", "/api/address-book/members"]),
    readPhoneNames(owner, isCurrent),
  ]);
  const [book, matches] = (records ?? []).map((record) => (Array.isArray(record?.value) ? record.value : []));
  const found = callContacts({ me: owner, people: [{ id: peer }], book, matches, deviceContacts });
  return found.find(({ id }) => id === peer)?.simPhone ?? null;
}

function showSimOffer(phone: string | null): void {
  const address = simPhoneUri(phone);
  const offer = address
    ? html`<p>Позвонить по SIM-карте?</p><a class="primary" href="${address}">Позвонить по SIM</a>
      <p class="hint">Откроется обычный набор номера. Вызов подтвердите в телефоне. Оплата — по тарифу оператора.</p>`
    : html`<p>В вашей телефонной книге нет доступного номера этого собеседника. Для звонка через QUILBA нужен интернет.</p>`;
  const dialog =
    openDialog(html`<dialog class="sheet sim-call-offer" aria-label="Нет связи с интернетом"><h2>Нет связи с интернетом</h2>
    ${offer}<button type="button" data-close aria-label="Закрыть">Закрыть</button></dialog>`);
  // it stays open, since somebody may be pressing its button
  void whenOnline().then(() => {
    const isBack = "Связь восстановлена";
    dialog.ariaLabel = isBack;
    dialog.querySelector("h2")?.replaceChildren(isBack);
    dialog.querySelector("p")?.replaceChildren("Теперь можно позвонить через QUILBA.");
  });
}

/** `isCurrent` tells whether the account is the same and no other call has begun. */
export async function offerSimCall(owner: string, peer: string, isCurrent: () => boolean): Promise<void> {
  const findPhone = () => readOfflineSimPhone(owner, peer, isCurrent);
  const phone =
    keptSimPhone(owner, peer) ??
    (await withDeadline(lookUpMs, findPhone, () => new Error("too late")).catch(orElse(null)));
  if (isCurrent() && !document.querySelector(".sim-call-offer")) showSimOffer(phone);
}
