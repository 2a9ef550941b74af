import { unheard } from "../kit/faults";
import { elementOf, html } from "../kit/html";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import type { ChunkedUploadSource } from "../outbox/upload-source";
import { addressable, previewFile, tooLargeToShow } from "./file-preview";

/** What the page shows: one file or none. Each new one takes the place of the last one whole. */
export interface ShownFile {
  life: Lifetime;
  /** Null: too large for this page. Its link leads to the server, or the device has it in parts. */
  file: File | null;
  parts: ChunkedUploadSource | null;
  /** The account that it is shown to; null: it was picked on this device, and is no server's business. */
  owner: string | null;
}

const part = <Kind extends HTMLElement>(id: string) => document.getElementById(id) as Kind;

export function createViewerStage() {
  const [main, status, view] = [part("main"), part("status"), part("view")];
  const save = part<HTMLAnchorElement>("save");
  const reopen = elementOf(html`<button class="secondary" type="button" hidden>Открыть сохранённый файл</button>`);
  status.after(reopen);
  const download = elementOf(
    html`<button class="secondary" type="button" hidden>Скачать через браузер</button>`,
  ) as HTMLButtonElement;
  const cancel = elementOf(html`<button class="secondary" type="button" hidden>Отменить сохранение</button>`);
  save.after(download, cancel);
  /** The browser can take the file from the page, all of it. */
  let isDownloadable = false;
  let shown: ShownFile | null = null;
  /** The status line as it was before the file was hidden without a network. */
  let textBefore: string | null = null;
  let playing: HTMLMediaElement[] = [];

  const tell = (text: string) => {
    if (status.textContent !== text) status.textContent = text;
  };

  function clear(): void {
    shown?.life.end();
    shown = null;
    textBefore = null;
    playing = [];
    main.ariaBusy = null;
    main.scrollTop = 0;
    view.replaceChildren();
    view.hidden = false;
    delete view.dataset.away;
    save.hidden = true;
    save.removeAttribute("href");
    save.ariaBusy = null;
    isDownloadable = false;
    download.disabled = false;
    for (const button of [reopen, download, cancel]) button.hidden = true;
    reopen.onclick = null;
  }

  function place(name: string, what: Pick<ShownFile, "owner"> & Partial<ShownFile>): ShownFile {
    clear();
    shown = { life: createLifetime(), file: null, parts: null, ...what };
    save.download = name;
    save.hidden = false;
    return shown;
  }

  /** Writes lines about this file; once it has gone, nothing. */
  const tellOf =
    ({ life }: ShownFile) =>
    (text: string) => {
      if (!life.ended) tell(text);
    };

  return {
    save,
    download,
    pick: part<HTMLInputElement>("pick"),
    clear,
    shown: () => shown,

    tellOf,

    /** Before the first answer. */
    wait(): void {
      clear();
      main.ariaBusy = "true";
      tell("Открываем…");
    },

    deny(error: unknown): void {
      clear();
      tell(messageOf(error));
    },

    open(file: File, owner: string | null): void {
      const placed = place(file.name, { file, owner });
      const { life } = placed;
      const address = URL.createObjectURL(addressable(file));
      life.own(() => URL.revokeObjectURL(address));
      save.href = address;
      tell("Открываем…");
      const say = tellOf(placed);
      previewFile(file, address, { area: view, tell: say, life }).catch((error) => say(messageOf(error)));
    },

    /** For a file that this page doesn't hold: the server gives it to the browser's downloads. */
    offerDownload(url: URL, owner: string, name: string): void {
      place(name, { owner });
      const address = new URL(url);
      address.searchParams.set("download", "1");
      save.href = address.href;
      tell(`${name} · ${tooLargeToShow}`);
    },

    /** For a file that the device has in parts, and nobody can show. */
    offerParts(parts: ChunkedUploadSource, owner: string, canDownload: boolean): void {
      place(parts.name, { owner, parts });
      save.href = "#";
      isDownloadable = canDownload;
      download.hidden = !canDownload;
      tell(`${parts.name} · Сохранён на этом устройстве. Доступен без сети.`);
    },

    /** Until `work` ends, one press stops it and no other begins it again. */
    async whileSaving({ life }: ShownFile, work: (signal: AbortSignal) => Promise<void>): Promise<void> {
      if (save.ariaBusy) return;
      const request = new AbortController();
      save.ariaBusy = "true";
      download.disabled = true;
      cancel.hidden = false;
      cancel.onclick = () => request.abort();
      await work(request.signal);
      if (life.ended) return;
      save.ariaBusy = null;
      download.disabled = false;
      cancel.hidden = true;
    },

    offerReopening(open: () => void): void {
      reopen.onclick = open;
      reopen.hidden = view.hidden;
    },

    /** Until it is known who looks. */
    hide(): void {
      for (const element of [view, save, reopen, download]) element.hidden = true;
      const sounding = [...view.querySelectorAll<HTMLMediaElement>("audio, video")].filter(({ paused }) => !paused);
      for (const player of sounding) player.pause();
      playing.push(...sounding);
    },

    reveal(): void {
      view.hidden = false;
      delete view.dataset.away;
      save.hidden = false;
      reopen.hidden = reopen.onclick === null;
      download.hidden = !isDownloadable;
      if (textBefore !== null) tell(textBefore);
      textBefore = null;
      for (const player of playing) player.play().catch(unheard);
      playing = [];
    },

    explainHiding(text: string): void {
      textBefore ??= status.textContent;
      view.dataset.away = "1";
      tell(text);
    },
  };
}
