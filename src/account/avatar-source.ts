import { closeFromOutside, openDialog } from "../kit/dialogs";
import { fill, html } from "../kit/html";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { partsOf } from "../kit/parts";
import { bindAttachmentCaptureLifecycle } from "../media/demo-attachment-capture-lifecycle";
import { showAvatarCamera } from "./avatar-shot";
import { showSymbolAvatar } from "./symbol-avatar";

/** What the dialog gives to a way of making a photo, such as the camera. */
export interface AvatarChoice {
  view: HTMLElement;
  tell: (text: string) => void;
  /** Ends with the dialog, or when another way is chosen. */
  life: Lifetime;
  /** Takes the finished photo. */
  submit: (photo: File) => void;
}

const dialogMarkup = html`<dialog class="sheet" aria-label="Моя аватарка">
  <h2>Моя аватарка</h2>
  <div><button class="choice" type="button" data-gallery data-icon="photo">Фото из галереи</button><button class="choice" type="button" data-shot data-icon="camera">Снять камерой</button><button class="choice" type="button" data-symbol data-icon="smile">Создать аватарку</button></div>
  <button type="button" data-close aria-label="Закрыть">Закрыть</button>
  <div data-view></div>
  <p role="status"></p>
</dialog>`;

/** Puts a file into a field as if somebody had chosen it there. */
function chooseFor(field: HTMLInputElement, file: File): void {
  const files = new DataTransfer();
  files.items.add(file);
  field.files = files.files;
  field.dispatchEvent(new Event("change", { bubbles: true }));
}

/** Asks where the photo of the account comes from. The file field gets it, as if it had been chosen there. */
export function chooseAvatarSource(field: HTMLInputElement, owner: Lifetime): void {
  if (owner.ended) return;
  const dialog = openDialog(dialogMarkup);
  const life = createLifetime();
  const part = partsOf(dialog);
  const view = part("[data-view]");
  const tell = (text: string) => {
    part("[role=status]").textContent = text;
  };
  let way = createLifetime();

  function closeSource(): void {
    way.end();
    dialog.close();
  }

  function startWay(show: (choice: AvatarChoice) => void): void {
    way.end();
    way = createLifetime();
    const own = way;
    fill(view, html``);
    tell("");
    show({
      view,
      tell,
      life: own,
      submit(photo) {
        if (own.ended) return;
        closeSource();
        chooseFor(field, photo);
      },
    });
  }

  part("[data-gallery]").onclick = () => {
    closeSource();
    field.removeAttribute("capture");
    field.click();
  };
  part("[data-shot]").onclick = () => startWay(showAvatarCamera);
  part("[data-symbol]").onclick = () => startWay(showSymbolAvatar);
  closeFromOutside(dialog);
  life.listen(dialog, "close", life.end);
  life.own(() => way.end());
  life.own(
    bindAttachmentCaptureLifecycle({ getCapture: () => ({ stream: null, recorder: null }), onIdleHidden: closeSource }),
  );
  owner.own(closeSource);
}
