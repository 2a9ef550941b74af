import { uploadAccountFile } from "../account/account-upload";
import type { Panel } from "../forms/panel";
import { html } from "../kit/html";
import { partsOf } from "../kit/parts";
import { MEDIA_BYTES } from "../media/media-policy";
import { bindVoice, pauseVoice, stopVoice } from "../media/voice";
import { sendWithFile } from "../outbox/lost-file";

/** The attachment of a note: one file, or one voice recording that is made here. A newer one replaces it. */

export const attachmentFields = html`
  <label class="file-field" data-icon="clip">Фото или документ<input type="file" name="file" accept="image/*,.pdf,.doc,.docx,.xls,.xlsx,.txt,.csv,audio/*"></label>
  <button class="text-button" data-icon="mic" type="button" data-voice><span class="glyph">🎙 </span>Сохранить голос как аудио</button>
  <div class="recording" role="status" data-voice-status></div><p class="hint" role="status" data-attachment></p>`;

export function bindNoteAttachment({ root, owner, life }: Panel, notice: (text: string) => void) {
  const part = partsOf(root);
  const [field, voice] = [part<HTMLInputElement>("[name=file]"), part<HTMLButtonElement>("[data-voice]")];
  const showAttachment = (text: string) => part("[data-attachment]").replaceChildren(text);
  const uploaded = new Map<File, string>();

  /** Puts the recording into the file field, so that closing the form asks about it like about a chosen file. */
  function takeVoice(recording: File): boolean {
    const files = new DataTransfer();
    files.items.add(recording);
    field.files = files.files;
    showAttachment("Аудиозапись готова. Будет сохранена вместе с заметкой.");
    return true;
  }

  bindVoice(voice, part("[data-voice-status]"), takeVoice, notice);
  life.own(() => stopVoice(voice));
  field.onchange = () => {
    const name = field.files?.[0]?.name;
    showAttachment(name ? `Будет сохранено вместе с заметкой: ${name}` : "");
  };

  return {
    /** The attachment. A recording that still runs is ended, and becomes it. */
    async take(): Promise<File | undefined> {
      const isRecording = voice.matches("[data-recording], [aria-disabled=true]");
      const before = field.files?.[0];
      await pauseVoice(voice);
      const file = field.files?.[0];
      if (isRecording && file === before)
        throw new Error("Запись голоса не получилась. Повторите её или сохраните без неё.");
      if (file && file.size > MEDIA_BYTES) throw new Error("Файл не больше 15 МБ.");
      return file;
    },

    /** Saves a note with this file. One that is sent again uploads it only once, unless the server has lost it. */
    async save(file: File, saveWith: (media: string) => Promise<void>): Promise<void> {
      async function upload(): Promise<string> {
        const id = await uploadAccountFile(file, owner);
        uploaded.set(file, id);
        return id;
      }
      await sendWithFile(uploaded.get(file) ?? (await upload()), saveWith, upload);
    },
  };
}
