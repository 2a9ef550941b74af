import { unheard } from "../kit/faults";
import { elementOf, html } from "../kit/html";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { messageOf } from "../kit/records";
import type { ChunkedUploadSource } from "../outbox/upload-source";
import { addressable, previewFile, tooLargeToShow } from "./file-preview";

/** Shows one file at a time on the page. A new file replaces everything of the last one. */
export interface ShownFile {
  life: Lifetime;
  /** Null when the file is too large for this page: its link leads to the server, or the device keeps it in parts. */
  file: File | null;
  parts: ChunkedUploadSource | null;
  /** The account for which the file is shown; null when the user has picked it on this device. */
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
  /** The page can put the whole file together as a download. */
  let isDownloadable = false;
  let shown: ShownFile | null = null;
  /** The status text from before the file was hidden for lack of a network. */
  let textBefore: string | null = null;
  let playing: HTMLMediaElement[] = [];

  const showStatus = (text: string) => {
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

  function placeFile(name: string, what: Pick<ShownFile, "owner"> & Partial<ShownFile>): ShownFile {
    clear();
    shown = { life: createLifetime(), file: null, parts: null, ...what };
    save.download = name;
    save.hidden = false;
    return shown;
  }

  /** Returns a function that writes the status text as long as this file is shown. */
  const tellOf =
    ({ life }: ShownFile) =>
    (text: string) => {
      if (!life.ended) showStatus(text);
    };

  return {
    save,
    download,
    pick: part<HTMLInputElement>("pick"),
    clear,
    shown: () => shown,

    tellOf,

    /** Shown until the first answer. */
    wait(): void {
      clear();
      main.ariaBusy = "true";
      showStatus("Открываем…");
    },

    deny(error: unknown): void {
      clear();
      showStatus(messageOf(error));
    },

    open(file: File, owner: string | null): void {
      const placed = placeFile(file.name, { file, owner });
      const { life } = placed;
      const address = URL.createObjectURL(addressable(file));
      life.own(() => URL.revokeObjectURL(address));
      save.href = address;
      showStatus("Открываем…");
      const say = tellOf(placed);
      previewFile(file, address, { area: view, tell: say, life }).catch((error) => say(messageOf(error)));
    },

    /** For a file that is too large for this page: its link downloads it from the server. */
    offerDownload(url: URL, owner: string, name: string): void {
      placeFile(name, { owner });
      const address = new URL(url);
      address.searchParams.set("download", "1");
      save.href = address.href;
      showStatus(`${name} · ${tooLargeToShow}`);
    },

    /** For a large file that the device keeps in parts. It can be saved, but not shown. */
    offerParts(parts: ChunkedUploadSource, owner: string, canDownload: boolean): void {
      placeFile(parts.name, { owner, parts });
      save.href = "#";
      isDownloadable = canDownload;
      download.hidden = !canDownload;
      showStatus(`${parts.name} · Сохранён на этом устройстве. Доступен без сети.`);
    },

    /** Offers to cancel until `work` ends, and blocks a second save meanwhile. */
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

    /** Hides the file until the account is confirmed. */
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
      if (textBefore !== null) showStatus(textBefore);
      textBefore = null;
      for (const player of playing) player.play().catch(unheard);
      playing = [];
    },

    explainHiding(text: string): void {
      textBefore ??= status.textContent;
      view.dataset.away = "1";
      showStatus(text);
    },
  };
}
