/*
 * Puts a section for photo, account type and caption at the top of a form and connects it to a
 * controller. Events on the fields call the controller, and its states come back through
 * drawState, which is the one place that stores them. Text and choice live in the fields until
 * they are saved. Everything hangs on one lifetime: once the form is removed, its dialog closed or
 * the account changed, isAlive turns false, drawing stops and destroy() undoes what was set up.
 */
import type { App } from "../app/app";
import { onFileChosen } from "../kit/chosen-file";
import { isEditedField } from "../kit/edited-forms";
import { elementOf, html, type Markup } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import type { Fetcher } from "../kit/request-json";
import { mostRawLength } from "../model/profile-fields";
import { editAvatar } from "./avatar-editor";
import { chooseAvatarSource } from "./avatar-source";
import { createProfileAvatarNetwork } from "./profile-avatar-network";
import {
  createProfileIdentityController,
  type ProfileIdentityState,
  type ProfileSaved,
} from "./profile-identity-controller";
import { profileInformationLength, profileInformationLimit } from "./profile-information-policy";

export interface ProfileIdentityPanelOptions {
  owner: string;
  /** The display name: its first letter stands where no photo is. */
  name: string;
  /**
   * Asked again at each check, so it has to answer for the present moment, not for the time of
   * mounting.
   */
  isCurrent: (owner: string) => boolean;
  read: (path: string, owner: string) => Promise<unknown>;
  write: (path: string, body: unknown, owner: string) => Promise<unknown>;
  fetcher?: Fetcher;
  notice: App["notice"];
  onSaved: (saved: ProfileSaved) => void;
}

/**
 * Spreading the name splits it by code points, so a first letter outside the basic plane isn't cut
 * in half; an empty name gives "К". The maxlength is only the raw bound, while the limit people
 * see is checked in drawCaption.
 */
const panel = (name: string): Markup => html`<section class="profile-identity" aria-label="Фото и сведения профиля">
  <div class="profile-photo"><img data-profile-photo alt="Фото моего профиля" hidden><span data-profile-initial>${[...name][0] ?? "К"}</span></div>
  <button class="secondary" type="button" data-profile-photo-edit>Изменить фото</button>
  <input type="file" data-profile-photo-file accept="image/jpeg,image/png" hidden>
  <details><summary>Тип аккаунта и сведения</summary><fieldset>
  <label>Тип аккаунта<select data-profile-account-type><option value="personal">Личный аккаунт</option><option value="business">Бизнес-аккаунт</option></select></label>
  <label>Сведения · короткая подпись<textarea data-profile-caption autocomplete="off" maxlength="${mostRawLength}" rows="2" placeholder="Несколько слов о себе"></textarea></label>
  <p class="hint" role="status" data-profile-caption-counter></p>
  <p class="hint">Тип аккаунта и подпись сохраняются вместе.</p>
  <button class="secondary" type="button" data-profile-caption-save>Сохранить сведения</button></fieldset></details>
  <button class="secondary" type="button" data-profile-retry hidden>Повторить</button>
  <p class="auth-status" role="status" data-profile-identity-status></p></section>`;

/** Photo, account type and caption at the top of the profile form. Lives as long as the form is shown to its account. */
export function mountProfileIdentityPanel(form: HTMLFormElement, options: ProfileIdentityPanelOptions) {
  const { owner, name, isCurrent, read, write, fetcher, notice, onSaved } = options;
  const section = elementOf(panel(name.trim()));
  // The cast hides a null, so each field name must match a data-profile attribute in the markup
  // above. The selector wants the whole attribute name: "photo" doesn't find "photo-edit".
  const part = <Kind extends Element>(field: string) => section.querySelector(`[data-profile-${field}]`) as Kind;
  const image = part<HTMLImageElement>("photo");
  const initial = part<HTMLElement>("initial");
  const edit = part<HTMLButtonElement>("photo-edit");
  const file = part<HTMLInputElement>("photo-file");
  const type = part<HTMLSelectElement>("account-type");
  const caption = part<HTMLTextAreaElement>("caption");
  const counter = part<HTMLElement>("caption-counter");
  const save = part<HTMLButtonElement>("caption-save");
  const retry = part<HTMLButtonElement>("retry");
  const status = part<HTMLElement>("identity-status");
  form.prepend(section);

  const life = createLifetime();
  // Null when the form stands outside a dialog; isAlive then doesn't ask whether one is open.
  const dialog = form.closest("dialog");
  let state: ProfileIdentityState | null = null;
  // The photo whose object URL the image has now, compared by identity.
  let shown: Blob | null = null;

  const isAlive = (account = owner) =>
    !life.ended && form.isConnected && isCurrent(account) && (dialog === null || dialog.open);

  // Runs on typing, on a change of type and after each state, because the limit depends on the
  // type. With 51 signs, a personal account shows "51 / 50 символов" and the button is off;
  // switching to business turns it on again if the controller is ready and not saving.
  function drawCaption(): void {
    const length = profileInformationLength(caption.value);
    const limit = profileInformationLimit(type.value);
    const text = `${length} / ${limit} символов`;
    if (counter.textContent !== text) counter.textContent = text;
    caption.ariaInvalid = String(length > limit);
    save.disabled = !state?.ready || state.captionBusy || length > limit;
  }

  function showImage(isShown: boolean): void {
    image.hidden = !isShown;
    initial.hidden = isShown;
  }

  // States come often, for instance with each new message. Without the comparison each would
  // create another object URL and load the same picture again.
  function drawPhoto(photo: Blob | null): void {
    if (photo === shown) return;
    shown = photo;
    URL.revokeObjectURL(image.src);
    // The initial stands in until onload reports that the new picture can be shown.
    showImage(false);
    if (photo) image.src = URL.createObjectURL(photo);
  }

  function drawState(next: ProfileIdentityState): void {
    if (!isAlive()) return;
    state = next;
    const { ready, loading, captionBusy, photoBusy, message } = next;
    edit.disabled = !ready || photoBusy;
    edit.textContent = photoBusy ? "Обрабатываем фото…" : "Изменить фото";
    caption.disabled = !ready || captionBusy;
    type.disabled = caption.disabled;
    // Offered only when a load has ended without details; a photo that failed to load leaves ready
    // true and no retry.
    retry.hidden = ready || loading;
    section.ariaBusy = String(loading);
    if (ready) {
      // what was typed or chosen stays, and counts as an edit only while it differs from what is stored. The browser
      // alone would keep a text that has been saved long ago, and put a new default in the place of a choice
      const typed = isEditedField(caption) ? caption.value : next.caption;
      const chosen = isEditedField(type) ? type.value : next.accountType;
      // The edits are read above, before the defaults move. With "A" stored and "B" typed, the
      // default becomes "A" and the field keeps "B".
      caption.defaultValue = next.caption;
      for (const option of type.options) option.defaultSelected = option.value === next.accountType;
      if (caption.value !== typed) caption.value = typed;
      type.value = chosen;
    }
    drawPhoto(next.photo);
    if (status.textContent !== message) status.textContent = message;
    // Comes last, since it counts the text and reads the type that were just put in place.
    drawCaption();
  }

  // Reading serves only this section, hence the stricter isAlive, which also fails when the dialog
  // closes.
  const { read: readAvatar } = createProfileAvatarNetwork({ owner, isCurrent: isAlive, fetcher });
  // a photo that is on its way arrives after the form was closed, too
  const { save: saveAvatar } = createProfileAvatarNetwork({ owner, isCurrent, fetcher });
  // With isAlive as its check, the controller counts as closed as soon as the dialog is, even
  // before destroy() has run. A failed save is then told through notice instead of the status
  // line.
  const controller = createProfileIdentityController({
    owner,
    isCurrent: isAlive,
    readDetails: (account) => read("account-details", account),
    readAvatar,
    saveCaption(account, text, accountType) {
      // after a failure the fields show what was to be saved: what the server has may be what was taken back here
      [caption.value, type.value] = [text, accountType];
      return write("account-details", { caption: text, accountType }, account);
    },
    saveAvatar,
    editPhoto: (file) => editAvatar(file, life),
    onState: drawState,
    notice,
    onSaved,
  });

  image.onload = () => showImage(true);
  // Written past the controller, so the next state drawn puts its own message back.
  image.onerror = () => {
    showImage(false);
    status.textContent = "Фото не удалось отобразить. Выберите другой файл.";
  };
  edit.onclick = () => chooseAvatarSource(file, life);
  // The method can be passed on bare because the controller works with closures and not with this.
  onFileChosen(file, controller.photo);
  caption.oninput = drawCaption;
  type.onchange = drawCaption;
  // The boolean isn't needed: success and failure both show in the state's message, and a
  // rejection has already become false.
  save.onclick = () => controller.caption(caption.value, type.value);
  retry.onclick = () => controller.load();

  // May be called repeatedly, by the watcher and by the owner of the panel. The dialog is closed
  // only when the account has changed; otherwise it is left as it is.
  function destroy(): void {
    if (life.ended) return;
    // the form of the account that has just left must not stay open
    if (dialog?.open && form.isConnected && !isCurrent(owner)) dialog.close();
    life.end();
  }

  // Sees the form being taken out of the document and a dialog being opened or closed. A change of
  // account makes no mutation itself and is noticed with the next one.
  const watcher = new MutationObserver(() => {
    if (!isAlive()) destroy();
  });
  watcher.observe(document, { subtree: true, childList: true, attributeFilter: ["open"] });
  life.own(() => section.remove());
  // onerror goes first, so that a picture failing now can't write a message. The URL is read from
  // src and must be revoked before src is removed.
  life.own(() => {
    image.onerror = null;
    URL.revokeObjectURL(image.src);
    image.removeAttribute("src");
  });
  life.own(() => watcher.disconnect());
  // A save under way isn't stopped by this; only its states are no longer drawn.
  life.own(controller.close);
  // Stays after the set-up: load() draws its first state at once, and drawState needs the lifetime
  // and the fields. It catches its own failures, so nobody has to wait for it.
  void controller.load();

  return {
    destroy,
    /** Saves account type and caption; fails with the reason. */
    saveInformation: () => controller.saveWithForm(() => ({ caption: caption.value, type: type.value })),
  };
}
