/*
 * Loads the options of one post and draws a row of buttons whose views take turns in one shared
 * place. Mounting keeps a fixed order: an access capture, the options, the confirmation of that
 * capture, a watch on the access, and then the markup. A press runs from the click handler through
 * `open`, which hands the view callbacks bound to this panel. The counter `views` decides which
 * view may still draw, while `typed` and `isUnsaved` hold back a switch or a closing page during a
 * save.
 */
import type { PageApp } from "../app/app";
import { watchThreadViewAccess } from "../chats/thread-view-access";
import type { Panel } from "../forms/panel";
import { dismiss } from "../kit/dialogs";
import { mayClose } from "../kit/edited-forms";
import { unheard } from "../kit/faults";
import { fill, html } from "../kit/html";
import { patchList } from "../kit/keyed-list";
import { createLifetime } from "../kit/lifetime";
import { partsOf } from "../kit/parts";
import { isRecord, messageOf, textOf } from "../kit/records";
import { loading } from "../kit/screen-parts";
import type { ChannelPostActions } from "../model/chat-records";
import type { PostLane } from "../model/communities";
import * as offlineStore from "../store/offline-store";
import { createThreadOfflineAccess } from "../worker/thread-offline-access";
import { openButtonsEditor } from "./channel-buttons-editor";
import { type ChannelCommentDrafts, createChannelCommentDrafts, type PostAddress } from "./channel-comment-draft";
import { openLane } from "./channel-post-lane";
import { openPostPoll } from "./channel-post-poll";
import { type PostView, readActions } from "./channel-post-view";

/** The panel of a channel's post: its comments, its poll, a message to the author, and the settings of its buttons. */

export type ActionKey = "comments" | "discuss" | "question" | "poll" | "direct" | "configure";

/** The account to write to about a post, and the text that names the post. */
export interface ChannelDirectTarget {
  peer: string;
  source: { message: string };
}

export interface ChannelPostPanelOptions extends Pick<PageApp, "api" | "notice"> {
  panel: Panel;
  address: PostAddress;
  /** The key of the pressed button. */
  initialAction: string;
  onDirect: (target: ChannelDirectTarget) => Promise<void>;
  store?: offlineStore.OfflineStore;
  drafts?: ChannelCommentDrafts;
}

/** The access stamp of a reply, turned into the headers that come with pages of a history. */
function stampHeaders(group: string, access: unknown): Headers {
  const { checkedAt, expiresAt } = isRecord(access) ? access : {};
  // Just an explicit null expiry becomes "none"; other values are written as their strings, so
  // 1700 gives "1700".
  return new Headers({
    "x-quilba-group": group,
    "x-quilba-access-checked-at": String(checkedAt),
    "x-quilba-access-expires-at": expiresAt === null ? "none" : String(expiresAt),
  });
}

function readTarget(reply: unknown): ChannelDirectTarget {
  // Without a peer there is nobody to write to, so that fails, while a missing source merely gives
  // an empty message.
  if (!isRecord(reply) || !textOf(reply.peer)) throw new Error("Не удалось загрузить данные");
  return { peer: textOf(reply.peer), source: { message: isRecord(reply.source) ? textOf(reply.source.message) : "" } };
}

/** Resolves when the first view is shown. */
export async function mountChannelPostActions({
  panel,
  address,
  api,
  notice,
  initialAction,
  onDirect,
  store = offlineStore,
  drafts = createChannelCommentDrafts(store),
}: ChannelPostPanelOptions): Promise<void> {
  const { root, owner } = panel;
  const life = createLifetime();
  // Passes the end of this mount to the panel's lifetime. The mount can also end sooner, when
  // access to the thread expires.
  panel.life.own(life.end);
  const isCurrent = () => !life.ended && panel.isCurrent();
  // The account is fixed when the panel opens, so a later change of account doesn't redirect the
  // panel's requests.
  const ask = (path: string, body?: unknown) => api(path, body, owner);
  // Here and in `write` the address is spread first, so a field of the same name in the query or
  // body would win.
  const read = (name: string, query = {}) =>
    ask(`channel-posts/${name}?${new URLSearchParams({ ...address, ...query })}`);
  const write = (name: string, body: object) => ask(`channel-posts/${name}`, { ...address, ...body });

  fill(root, loading());
  const access = createThreadOfflineAccess(store, { trustMs: 5000 });
  const thread = { scope: "group", target: address.group } as const;
  // The epoch and the capture are taken before the options are requested, so both describe the
  // state before the reply that is later confirmed against them.
  async function begin() {
    const identity = { owner, epoch: await store.offlineEpoch() };
    const capture = await access.capture(owner, `/api/thread?${new URLSearchParams(thread)}`);
    const options = await read("options");
    if (!isRecord(options)) throw new Error("Не удалось загрузить данные");
    return { identity, capture, options, actions: readActions(options) };
  }
  // The handler returns nothing, so a failure in any step leaves `begun` undefined and the mount
  // stops below without rejecting.
  const begun = await begin().catch((error: unknown) => {
    if (isCurrent()) fill(root, html`<p class="form-error error" role="alert">${messageOf(error)}</p>`);
  });
  if (!begun || !isCurrent()) return;
  const { identity, capture, options } = begun;
  let { actions } = begun;

  /** The newest saving of typed text, and whether it is still to succeed. */
  let typed: Promise<unknown> = Promise.resolve();
  // Stays true after a failed save too, because just a success resets it.
  let isUnsaved = false;
  life.listen(window, "beforeunload", (event) => isUnsaved && event.preventDefault());

  const stamp = stampHeaders(address.group, options.access);
  // when the disk is full, the previous access decision stays in force
  await access.confirm(owner, capture, identity.epoch, stamp).catch(unheard);
  // The panel may have closed during the confirmation, and then no watch may be started.
  if (!isCurrent()) return life.end();
  const watch = watchThreadViewAccess({
    ...thread,
    access,
    owner,
    isCurrent,
    onExpired() {
      // Ends the mount before drawing the text: `isCurrent` is false from here on, so a view still
      // waiting for a reply can't draw over it.
      life.end();
      fill(root, html`<p role="status">Срок доступа к каналу закончился. Черновик сохранён.</p>`);
    },
  });
  life.own(watch.close);

  const preview = isRecord(options.source) && textOf(options.source.preview);
  fill(
    root,
    html`${preview && html`<blockquote dir="auto">${preview}</blockquote>`}
      <nav class="chat-filters" aria-label="Действия публикации"></nav><div class="panel"></div>
      <footer class="panel-foot"><p class="hint" role="status"></p><button class="text-button" type="button"><span class="glyph">← </span>К публикации</button></footer>`,
  );
  const part = partsOf(root);
  const [nav, place, status] = [part("nav"), part("nav + .panel"), part("[role=status]")];
  part("footer button").onclick = () => dismiss(panel.dialog);

  // Numbers the openings. A view is current while its own number equals this one, so raising the
  // counter retires whatever is open.
  let views = 0;
  let opened: ActionKey | null = null;

  // With an error line in the open form, a fault goes there and the status is emptied; without
  // one, the fault lands in the status. An ordinary text also clears the old error.
  function tellStatus(text: string, isFault = false): void {
    const line = place.querySelector(".form-error");
    status.textContent = isFault && line ? "" : text;
    if (!line) return;
    line.textContent = isFault ? text : "";
    line.className = isFault ? "form-error error" : "form-error";
  }

  /** Whoever has gone on to another view stays there. */
  function changeActions(view: PostView, changed: ChannelPostActions, said: string): void {
    // Taken over even if the reader has moved on, since the buttons must match the saved settings
    // in any view.
    actions = changed;
    if (view.isCurrent()) {
      // Retires the editor, so nothing it says later can replace the text shown here.
      views += 1;
      place.replaceChildren();
      tellStatus(said);
      opened = null;
    }
    drawButtons();
  }

  const lane = (name: PostLane) => (view: PostView) => openLane(view, { lane: name, drafts, notice });
  // `isOn` is a function so that each drawing reads the current `actions`, which the editor may
  // have replaced.
  const buttons: { key: ActionKey; label: string; isOn: () => boolean; open: (view: PostView) => Promise<void> }[] = [
    { key: "comments", label: "Комментировать", isOn: () => actions.comments, open: lane("comments") },
    { key: "discuss", label: "Обсудить", isOn: () => actions.discuss, open: lane("discussion") },
    { key: "question", label: "Задать вопрос", isOn: () => actions.question, open: lane("questions") },
    {
      key: "poll",
      label: "Опрос",
      isOn: () => actions.pollId !== null,
      open: (view) => openPostPoll(view, { canClose: options.canConfigure === true, notice }),
    },
    {
      key: "direct",
      label: "Написать в директ",
      isOn: () => actions.direct && options.canDirect === true,
      async open(view) {
        const target = readTarget(await view.read("direct"));
        // Reading the target takes time, and a reader who has pressed another button by then must
        // not be carried off to a message.
        if (view.isCurrent()) await onDirect(target);
      },
    },
    {
      key: "configure",
      label: "Настроить кнопки",
      isOn: () => options.canConfigure === true,
      open(view) {
        const onChanged = (changed: ChannelPostActions, said: string) => changeActions(view, changed, said);
        return openButtonsEditor(view, { actions, onChanged, notice, store });
      },
    },
  ];

  // Reads `actions` and `opened`, so it has to run again after either changes.
  function drawButtons(): void {
    patchList(
      nav,
      buttons.filter(({ isOn }) => isOn()),
      "data-key",
      ({ key }) => key,
      ({ key, label }) =>
        html`<button type="button" data-key="${key}"${key === opened && html` class="active" aria-current="true"`}>${label}</button>`,
    );
    nav.querySelector(".active")?.scrollIntoView({ block: "nearest", inline: "center" });
  }

  async function open({ key, open }: (typeof buttons)[number]): Promise<void> {
    // Counted before the first wait: if a second press raises the counter from 1 to 2 during a
    // save, the first opening finds 1 is no longer current and gives up.
    const number = ++views;
    const isShown = () => isCurrent() && number === views;
    const say = (text: string, isFault?: boolean) => {
      if (isShown()) tellStatus(text, isFault);
    };
    // text typed just now is saved before another view takes its place
    await typed.catch(unheard);
    if (!isShown()) return;
    say("");
    // Set before the view loads, so the pressed button is already marked while the reader waits.
    opened = key;
    drawButtons();
    fill(place, loading());
    try {
      await open({
        root: place,
        address,
        identity,
        isCurrent: isShown,
        say,
        api: ask,
        read,
        write,
        // If save B starts while A is running, the end of A changes nothing, as `typed` is B by
        // then; just B's success lifts the warning.
        keep(saving) {
          typed = saving;
          isUnsaved = true;
          saving.then(() => {
            if (typed === saving) isUnsaved = false;
          }, unheard);
        },
      });
    } catch (error) {
      // Removes the loading sign or a half-drawn view, then leaves the message to the caller.
      if (isShown()) place.replaceChildren();
      throw error;
    }
  }

  nav.onclick = async ({ target }) => {
    // A click between the buttons gives no key, finds no button and is ignored.
    const key = target instanceof Element && target.closest<HTMLElement>("[data-key]")?.dataset.key;
    const button = buttons.find((one) => one.key === key);
    if (!button || !(await mayClose(place))) return;
    const opening = open(button);
    // `open` runs up to its first wait at once, so `views` already holds this opening's number. A
    // wait between these two lines could pick up a later one.
    const number = views;
    await opening.catch((error: unknown) => {
      if (isCurrent() && number === views) tellStatus(messageOf(error), true);
    });
  };

  drawButtons();
  // An unknown key, or one whose button is off, opens nothing and leaves just the row of buttons.
  const initial = buttons.find(({ key, isOn }) => key === initialAction && isOn());
  if (initial) await open(initial);
}
