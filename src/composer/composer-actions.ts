import { createLifetime } from "../kit/lifetime";
import { partsOf } from "../kit/parts";

export interface ComposerActionsOptions {
  form: HTMLFormElement;
  /** Whether a file is attached. */
  hasAttachment: () => boolean;
}

/**
 * The round button at the end of the message field is the microphone, or the arrow once there is something to send.
 * Returns a function that ends this.
 */
export function bindComposerActions({ form, hasAttachment }: ComposerActionsOptions): () => void {
  const part = partsOf<HTMLButtonElement>(form);
  const [field, voice, send] = [part("#messageInput"), part("#recordVoice"), part("[type=submit]")];
  const life = createLifetime();

  function update(): void {
    const isRecording = voice.dataset.recording === "1" || voice.disabled;
    const canSend = !isRecording && (field.value.trim() !== "" || hasAttachment());
    voice.hidden = canSend;
    send.hidden = !canSend;
  }

  // text that comes from elsewhere is told by `focusin`
  life.listen(form, ["input", "change", "focusin"], update);
  const observer = new MutationObserver(update);
  life.own(() => observer.disconnect());
  observer.observe(voice, { attributeFilter: ["data-recording", "disabled"] });
  const preview = form.parentElement?.querySelector("#attachmentPreview");
  if (preview) observer.observe(preview, { childList: true });
  update();
  return life.end;
}
