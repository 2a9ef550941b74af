/*
 * Lets an account decide whether it takes calls and voice messages, from everybody or from one
 * person. The dialog opens locked, reads the stored settings and only then unlocks. A save reads
 * them once more, sends the result of `changes` and shows what the server answers. `openSection`
 * offers this as an action and carries a new general value into the app's state and an open
 * profile form. After the first read and before a save, the code checks that the dialog and the
 * account are still the ones it began with.
 */
import type { Api, App } from "../app/app";
import { createChanges } from "../forms/changes";
import { tellWhenLeft } from "../forms/left-form";
import { openDialog } from "../kit/dialogs";
import { isEditedField } from "../kit/edited-forms";
import { html } from "../kit/html";
import { partsOf } from "../kit/parts";
import { isRecord, messageOf } from "../kit/records";
import { failureText } from "../kit/request-json";

/** Whose calls and voice messages the account takes: everybody's, or those of one person. */

export interface CommunicationPreferences {
  /** An account, or "*" for everybody. */
  peer: string;
  calls: boolean;
  voice: boolean;
}

export interface CommunicationSettingsOptions {
  owner: string;
  peer?: string;
  api: Api;
  notice: App["notice"];
  /** Whether the dialog may still speak for this account. */
  isCurrent: (owner: string) => boolean;
  /**
   * Gets the values from the server's reply, not those of the boxes. It may run after the dialog
   * was closed, so the receiver has to check the account itself.
   */
  onSaved?: (saved: CommunicationPreferences) => void;
}

const dialogMarkup = (isGeneral: boolean) => html`<dialog class="sheet" aria-labelledby="communicationTitle">
  <h2 id="communicationTitle">${isGeneral ? "Входящие звонки и голосовые" : "Связь с этим контактом"}</h2>
  <p>${
    isGeneral
      ? "По умолчанию всё включено. Ваш выбор сохраняется."
      : "Эти настройки относятся только к данному контакту. Общий запрет в профиле действует для всех."
  }</p>
  <form>
    <label><input name="calls" type="checkbox" disabled><span>Разрешить входящие аудио- и видеозвонки</span></label>
    <label><input name="voice" type="checkbox" disabled><span>Разрешить голосовые сообщения</span></label>
    <button class="primary" type="submit" disabled>Сохранить</button>
  </form>
  <p role="status">Загружаем настройки…</p>
  <button type="button" data-close aria-label="Закрыть">Закрыть</button>
</dialog>`;

/**
 * Shows the stored value, unless something else was chosen and isn't saved yet. A box that differs from it counts as edited,
 * so the dialog asks before that is lost.
 */
function showStored(box: HTMLInputElement, value: boolean): void {
  // Has to be worked out before the default changes, since being edited means differing from the
  // default. A box unchecked by hand over a default of true stays unchecked when true is stored,
  // and still counts as edited. If false is stored, both agree and the edit is gone.
  const shown = isEditedField(box) ? box.checked : value;
  box.defaultChecked = value;
  box.checked = shown;
}

/**
 * Serves both the read and the reply to a save. Anything but a record ends up with three undefined
 * fields and fails like a record with a wrong type.
 */
function readPreferences(reply: unknown): CommunicationPreferences {
  const { peer, calls, voice } = isRecord(reply) ? reply : {};
  if (typeof peer !== "string" || typeof calls !== "boolean" || typeof voice !== "boolean")
    throw new Error("Не удалось загрузить данные");
  return { peer, calls, voice };
}

/** Opens the dialog. Answers with nothing when the account changed before the settings were read. */
export async function openCommunicationSettings({
  owner,
  peer = "*",
  api,
  notice,
  isCurrent,
  onSaved,
}: CommunicationSettingsOptions): Promise<HTMLDialogElement | undefined> {
  const dialog = openDialog(dialogMarkup(peer === "*"));
  const part = partsOf(dialog);
  const [calls, voice] = [part<HTMLInputElement>("[name=calls]"), part<HTMLInputElement>("[name=voice]")];
  const save = part<HTMLButtonElement>("[type=submit]");
  const status = part("[role=status]");
  const isValid = () => dialog.isConnected && isCurrent(owner);

  const read = async () =>
    readPreferences(await api(`communication-preferences?${new URLSearchParams({ peer })}`, undefined, owner));
  // Made by `show` from the settings shown last. The form stays locked until `show` has run once,
  // so a save finds it set.
  let changes: ReturnType<typeof createChanges<CommunicationPreferences>>;

  function hold(isHeld: boolean): void {
    for (const control of [calls, voice, save]) control.disabled = isHeld;
  }

  function show(saved: CommunicationPreferences): void {
    changes = createChanges(saved);
    showStored(calls, saved.calls);
    showStored(voice, saved.voice);
  }

  async function saveChoice(): Promise<void> {
    // Reads again first, as the settings may have changed elsewhere since the dialog was opened.
    // `changes` gets both the fresh values and those of the boxes.
    const next = changes(await read(), { peer, calls: calls.checked, voice: voice.checked });
    const saved = readPreferences(await api("communication-preferences", next, owner));
    // The reply becomes the new default of the boxes, so what was just saved no longer counts as
    // edited.
    show(saved);
    onSaved?.(saved);
  }

  part<HTMLFormElement>("form").onsubmit = async (event) => {
    event.preventDefault();
    if (!isValid()) return dialog.close();
    // A locked button also means that a read or a save is still under way, so a second submit ends
    // here.
    if (save.disabled) return;
    hold(true);
    status.textContent = "Сохраняем…";
    try {
      await tellWhenLeft(saveChoice, {
        isCurrent: isValid,
        notice,
        text: "Нет подтверждения, что настройки звонков и голосовых сохранены.",
      });
      status.textContent = "Настройки сохранены.";
    } catch (error) {
      status.textContent = failureText(error);
    }
    // Reached after a failure too. The boxes then still hold the choice, and it can be sent again.
    hold(false);
  };

  try {
    const stored = await read();
    if (!isValid()) {
      dialog.close();
      return undefined;
    }
    show(stored);
    hold(false);
    status.textContent = "";
  } catch (error) {
    // The controls stay locked as in the markup, so settings that were never read can't be
    // overwritten by the unchecked boxes.
    if (isValid()) status.textContent = messageOf(error);
  }
  return dialog;
}

export const openSection = (app: App) => ({
  actions: {
    async communicationPeer(peer: string): Promise<void> {
      const owner = app.getOwner();
      if (!owner) return;
      // Compares with the account at the time of opening, so it needs no argument.
      const isCurrent = () => app.getOwner() === owner;

      /** Shows a new general setting in an open profile, too. */
      function followProfile({ peer: whose, calls }: CommunicationPreferences): void {
        const { me } = app.state;
        if (whose !== "*" || !isCurrent()) return;
        // Puts new objects in place of the old ones, so whoever holds the earlier profile sees no
        // change in it. Only the calls are carried over.
        if (me?.profile) app.state.me = { ...me, profile: { ...me.profile, allow_calls: calls ? 1 : 0 } };
        const box = document.querySelector<HTMLInputElement>('#profileForm [name="allow_calls"]');
        // The form may hold a choice of its own that isn't saved yet; `showStored` leaves that
        // standing and moves only the default.
        if (box) showStored(box, calls);
      }
      const { api, notice } = app;
      await openCommunicationSettings({ owner, peer, api, notice, isCurrent, onSaved: followProfile });
    },
  },
});
