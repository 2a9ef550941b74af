/*
 * Builds the handler behind the photo entry of the menu. Each press makes a hidden file field,
 * lets the user choose a source, and passes the chosen file through the editor to the server.
 * Field and editor share one lifetime per press, and the next press ends the previous one.
 */
import type { App } from "../app/app";
import { needOwner } from "../app/need-owner";
import { announce } from "../kit/announce";
import { onFileChosen } from "../kit/chosen-file";
import { reportFault } from "../kit/faults";
import { elementOf, html } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import { editAvatar } from "./avatar-editor";
import { chooseAvatarSource } from "./avatar-source";
import { createProfileAvatarNetwork } from "./profile-avatar-network";
import { isProfilePhoto } from "./profile-photo";

/** The photo entry of the header menu: the photo goes to the account that was there when the entry was pressed. */
export function createOwnPhoto(app: App) {
  let life = createLifetime();

  return (_: string, entry: HTMLButtonElement): void => {
    const owner = needOwner(app);
    const { save } = createProfileAvatarNetwork({ owner, isCurrent: (account) => app.getOwner() === account });
    life.end();
    life = createLifetime();
    // Kept in a constant because a later press reassigns life, while savePhoto may still be
    // running for this one.
    const own = life;
    const field = elementOf(html`<input type="file" accept="image/jpeg,image/png" hidden>`) as HTMLInputElement;
    document.body.append(field);
    own.own(() => field.remove());

    async function savePhoto(file: File): Promise<void> {
      if (!isProfilePhoto(file)) return app.notice("Выберите JPEG/PNG до 3 МБ");
      entry.disabled = true;
      try {
        const photo = await editAvatar(file, own);
        // Without an edited photo nothing is saved or said; finally still enables the entry again.
        if (!photo) return;
        await save(owner, photo);
        // Follows the save, so that whoever listens asks for the photo after the server has taken
        // it.
        announce(window, "quilba-own-profile-updated", { owner, kind: "avatar" });
        app.notice("Фото профиля сохранено.");
      } catch (error) {
        reportFault(error);
        app.notice("Фото не сохранено. Прежняя фотография остаётся.");
      } finally {
        entry.disabled = false;
      }
    }

    onFileChosen(field, savePhoto);
    chooseAvatarSource(field, own);
  };
}
