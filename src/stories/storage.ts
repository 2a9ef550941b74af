import { serveByEar } from "../forms/by-ear";
import { mountNearCards } from "../forms/near-cards";
import { createServerList } from "../forms/server-list";
import { showStatus } from "../forms/status-line";
import { openPageAccount } from "../frame/page-account";
import { askBeforeLeaving } from "../kit/ask-before-leaving";
import { createChain } from "../kit/chain";
import { ask, wordsOf } from "../kit/dialogs";
import { unheard } from "../kit/faults";
import { fill, html } from "../kit/html";
import { patchList } from "../kit/keyed-list";
import { createLifetime, endWithPage } from "../kit/lifetime";
import { partsOf } from "../kit/parts";
import { messageOf } from "../kit/records";
import { failureText } from "../kit/request-json";
import { sameData } from "../kit/same-data";
import { showWaiting } from "../kit/show-waiting";
import { followConnectivity } from "../offline/connectivity";
import { bindFolderForm, type NewFolder } from "./highlight-folder-form";
import { fileCard, folderCard, summaryCard } from "./storage-cards";
import {
  type HighlightFolder,
  readFolders,
  readStorage,
  type StorageSummary,
  type StoredFile,
} from "./storage-records";

/** The storage page: the account's files, and the folders that keep its statuses. */

type Folders = readonly HighlightFolder[];

const part = partsOf(document);
const query = new URLSearchParams(location.search);
/** The account whose public folders are shown; null on the reader's own page. */
const author = query.get("owner");
/** The status that the page was opened for, to put it into a folder. */
let waitingStory = author === null ? query.get("save") : null;

const life = createLifetime();
endWithPage(life);
serveByEar();

const showError = (text: string) => showStatus(part("#error"), text, text !== "");

function showSummary(storage: StorageSummary): void {
  const next = summaryCard(storage);
  const card = part("#summary");
  if (card.dataset.shown === next.text) return;
  card.dataset.shown = next.text;
  fill(card, next);
}

/** There may be thousands of files, so only the near ones are drawn. */
const files = mountNearCards<StoredFile>({
  root: part("#files > div"),
  scroller: document.documentElement,
  life,
  attribute: "data-file",
  key: ({ id }) => id,
  card: fileCard,
});

/** Scrolls to the form for that status, again after each list that loads above it and pushes it away. */
const showWaitingStory = () => waitingStory && part("#saveStory").scrollIntoView({ block: "center" });

function showStorage(storage: StorageSummary): void {
  const isFirst = part("#files").hidden;
  showSummary(storage);
  part("#files").hidden = false;
  files.set(storage.files);
  part("#files > div + p").hidden = storage.files.length > 0;
  if (isFirst) showWaitingStory();
}

function showFolderChoice(folders: Folders): void {
  const block = part("#saveStory");
  const isFirst = block.hidden;
  block.hidden = waitingStory === null;
  const option = ({ id, title }: HighlightFolder) => html`<option value="${id}">${title}</option>`;
  patchList(part("#saveStory select"), folders, "value", ({ id }) => id, option);
  part<HTMLButtonElement>("#saveStory button").disabled = folders.length === 0;
  if (isFirst) showWaitingStory();
}

function showFolders(folders: Folders): void {
  patchList(part("#folders"), folders, "data-folder", ({ id }) => id, folderCard(author === null), sameData);
  if (author === null) showFolderChoice(folders);
}

async function start(): Promise<void> {
  const { owner, api } = await openPageAccount();
  const isCurrent = () => !document.body.hidden;
  let shown: Folders = [];
  const folders = createServerList<Folders>({
    api,
    owner,
    isCurrent,
    read: readFolders,
    show(all) {
      shown = all;
      showFolders(all);
    },
    path: () => (author === null ? "highlights" : `highlights?${new URLSearchParams({ owner: author })}`),
  });
  const storage = createServerList<StorageSummary>({
    api,
    owner,
    isCurrent,
    read: readStorage,
    show: showStorage,
    path: () => "storage",
  });
  /** Writes reach the server in their order: a folder must exist before something goes into it. */
  const inTurn = createChain();
  /** How many of them have no answer yet. */
  let writing = 0;
  const write = (path: string, body: object) => {
    writing += 1;
    return inTurn(() => api(path, body, owner)).finally(() => {
      writing -= 1;
    });
  };
  // nobody could tell him afterwards that a folder is still open for all. The form of a new one keeps its text
  askBeforeLeaving(life, () => writing > 0 && !document.querySelector("form[data-draft][data-sending]"));

  async function load(): Promise<void> {
    await Promise.all([folders.refresh(), author === null && storage.refresh()]);
  }
  const reload = () => load().catch((error: unknown) => showError(failureText(error)));
  /** Reads everything again after a change that is already shown, so a failure needs no message. */
  const readAgain = () => void load().catch(unheard);

  async function run(work: () => Promise<unknown>): Promise<void> {
    showError("");
    try {
      await work();
    } catch (error) {
      showError(failureText(error));
    }
    // also after a failure: when only the answer was lost, the change was made
    readAgain();
  }

  const changeFolder = (id: string, change: (folder: HighlightFolder) => HighlightFolder) => (all: Folders) =>
    all.map((folder) => (folder.id === id ? change(folder) : folder));

  async function createFolder({ requestId: id, title, visibility }: NewFolder): Promise<void> {
    const folder = { id, title, isPublic: visibility === "public", owner, items: [] };
    const add = (all: Folders) => (all.some((one) => one.id === id) ? all : [folder, ...all]);
    try {
      await folders.change(add, () => write("highlights/folder", { requestId: id, title, visibility }));
      // the new folder was most likely made for the waiting status
      part<HTMLSelectElement>("#saveStory select").value = id;
    } finally {
      readAgain();
    }
  }

  const actions: Record<string, (id: string, button: HTMLButtonElement) => Promise<unknown>> = {
    async turnFolder(id) {
      const folder = shown.find((one) => one.id === id);
      if (!folder) return;
      const isPublic = !folder.isPublic;
      await folders.change(
        changeFolder(id, (one) => ({ ...one, isPublic })),
        () => write("highlights/folder", { id, title: folder.title, visibility: isPublic ? "public" : "private" }),
      );
    },
    async deleteFolder(id, button) {
      const isSure = await ask({
        title: "Удалить папку?",
        about: wordsOf(button),
        text: "Её сторис больше никто не увидит, если их срок закончился. Файлы останутся в вашем личном архиве.",
        yes: "Удалить папку",
        isHarmful: true,
      });
      if (!isSure) return;
      await folders.change(
        (all) => all.filter((folder) => folder.id !== id),
        () => write("highlights/delete", { id }),
      );
    },
    removeItem: (id) =>
      folders.change(
        (all) => all.map((folder) => ({ ...folder, items: folder.items.filter((item) => item.id !== id) })),
        () => write("highlights/remove", { id }),
      ),
    archiveFile: (id) =>
      storage.change(
        (all) => ({ ...all, files: all.files.map((file) => (file.id === id ? { ...file, archived: true } : file)) }),
        () => write("storage/archive", { id }),
      ),
    async deleteFile(id, button) {
      const isSure = await ask({
        title: "Удалить файл?",
        about: wordsOf(button),
        text: "Удалить файл с сервера? Восстановить его из этой страницы нельзя.",
        yes: "Удалить файл",
        isHarmful: true,
      });
      if (!isSure) return;
      await storage.change(
        (all) => ({ ...all, files: all.files.filter((file) => file.id !== id) }),
        () => write("storage/delete", { id, confirm: true }),
      );
    },
  };

  document.addEventListener("click", ({ target }) => {
    const button = target instanceof Element ? target.closest("button") : null;
    const [name, id] = Object.entries(button?.dataset ?? {}).find(([key]) => key in actions) ?? [];
    if (button && name && id) void run(async () => actions[name]?.(id, button));
  });

  const save = part<HTMLButtonElement>("#saveStory button");
  save.onclick = () =>
    run(async () => {
      save.disabled = true;
      try {
        await write("highlights/save", {
          post: waitingStory,
          folder: part<HTMLSelectElement>("#saveStory select").value,
        });
      } finally {
        save.disabled = false;
      }
      waitingStory = null;
      part("#saveStory").hidden = true;
      // neither a reload nor Back offers to save the status again
      history.replaceState(null, "", "/storage.html");
    });

  window.addEventListener("quilba-online", readAgain);
  // Back can revive the page just as it was left
  window.addEventListener("pageshow", ({ persisted }) => {
    if (persisted) void reload();
  });
  if (author === null) void bindFolderForm(part("#folderForm"), { owner, create: createFolder, tell: showError });
  else {
    fill(part("#summary"), html`<p>Публичные папки автора</p>`);
    part("#summary + section > .hint").hidden = true;
  }
  await reload();
}

// the app opens where it was left
window.quilbaBack = async () => location.replace("/app");
followConnectivity();
start()
  .catch((error: unknown) => showError(messageOf(error, "Сначала войдите в QUILBA на главной странице.")))
  .finally(() => {
    part("#summary").ariaBusy = null;
    showWaiting();
  });
