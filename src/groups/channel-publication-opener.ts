/*
 * Opens a panel in which the owner of a channel writes a publication, and supplies the form with
 * its connection to the server. The chat list gives a quick first answer on ownership; then the
 * form's code, the polls and the server's confirmation are fetched side by side, and the form is
 * mounted only when all three have arrived and the device is claimed for the account. The queue's
 * hooks check that the panel is still current before they write, so closing it stops a publication
 * before its next step. `openSection` offers all this as an action and shows the new post
 * afterwards.
 */
import type { App } from "../app/app";
import { readFresh } from "../kit/fresh-read";
import { html } from "../kit/html";
import { onDemand } from "../kit/on-demand";
import { isOutOfRoom, isRecord, messageOf, textOf } from "../kit/records";
import { ApiError } from "../kit/request-json";
import { createFileTransport } from "../large-files/file-transport";
import type { InboxRow } from "../model/chat-records";
import { claimDevice } from "../store/device-claim";
import * as offlineStore from "../store/offline-store";
import { createPassingDevice } from "../store/passing-device";
import {
  type ChannelPublicationOptions,
  type ChannelPublicationQueue,
  createChannelPublication,
  postChannelPublication,
} from "./channel-publication";
import { isChatOpen, openChatPanel } from "./chat-panel";
import { groupInfoPath, readGroupInfo } from "./group-record";
import { type PublicationReceipt, publicationTrouble } from "./publication-entries";

export interface ChannelPublisherOptions {
  app: App;
  /** The channel as the chat list has it. */
  group: InboxRow;
  prepareFile?: (file: File) => Promise<File>;
  onPublished?: (receipt: PublicationReceipt, post: string) => void;
  store?: offlineStore.OfflineStore;
}

/** What the device has no room for is published from a queue that goes with the page. */
function createPublisher(
  options: ChannelPublicationOptions,
  store: offlineStore.OfflineStore,
): ChannelPublicationQueue {
  // The queue on the device is the first choice; `current` points to whichever queue took the
  // latest publication.
  const lasting = createChannelPublication({ ...options, store });
  let current = lasting;
  return {
    list: lasting.list,
    async enqueue(owner, request) {
      current = lasting;
      return lasting.enqueue(owner, request).catch((error: unknown) => {
        // Only a lack of room leads to the passing queue. Other errors, such as an id that is
        // already taken, reach the caller.
        if (!isOutOfRoom(error)) throw error;
        current = createChannelPublication({ ...options, store: createPassingDevice(store) });
        return current.enqueue(owner, request);
      });
    },
    // Looks `current` up at each call, so that a publication is sent by the queue that stored it.
    // Without an `enqueue` before, that is the lasting one, as when an earlier publication is
    // continued.
    send: (...publication) => current.send(...publication),
  };
}

/** Opens «Публикация канала»; true when the form is shown. The server has to confirm the owner each time. */
export async function openChannelPublisher({
  app,
  group: { id: group, scope, format, owner: founder },
  prepareFile,
  onPublished = () => undefined,
  store = offlineStore,
}: ChannelPublisherOptions): Promise<boolean> {
  const owner = app.getOwner();
  // Settled from the chat list without a request, so a chat that doesn't qualify opens no panel.
  if (!owner || scope !== "group" || format !== "Канал" || founder !== owner) return false;
  const panel = openChatPanel(app, {
    title: "Публикация канала",
    content: html`<p role="status">Проверяем канал…</p>`,
    owner,
    chat: group,
  });
  panel.root.id = "channelPublicationForm";

  /** Reads from the server alone, because the answers serve as proof. */
  const request = async (path: string, body?: unknown): Promise<unknown> => {
    // Rejecting here is what halts a running publication between two requests once its panel is
    // closed.
    if (!panel.isCurrent()) throw new Error("Экран изменился");
    // Callers pass full paths, while the functions below take the bare name: `/api/chat-polls?…`
    // becomes `chat-polls?…`.
    const name = path.replace(/^\/api\//, "");
    return body === undefined ? readFresh(name, owner, { timeoutMs: 20_000 }) : app.api(name, body, owner);
  };
  const query = `scope=group&target=${encodeURIComponent(group)}`;
  async function verify(): Promise<void> {
    const { group: channel } = readGroupInfo(await request(`/api/${groupInfoPath(group)}`));
    // Status 403 makes this count as a refusal, after which the queue drops its entry instead of
    // keeping it for a repeat.
    if (channel.owner !== owner || channel.format !== "Канал") throw new ApiError("Публикует владелец канала", 403);
  }
  /** The polls that can still be answered. */
  async function readPolls(): Promise<{ id: string; question: string }[]> {
    const reply = await request(`/api/chat-polls?${query}`);
    // A reply that isn't a list means no polls, and the form still opens.
    const polls = Array.isArray(reply) ? reply.filter(isRecord) : [];
    return polls
      .filter(({ closed, deleted }) => !closed && !deleted)
      .map(({ id, question }) => ({ id: textOf(id), question: textOf(question) }));
  }

  try {
    // The first of the three to fail ends the opening through the `catch` below, so no form
    // appears before ownership is confirmed.
    const [{ mountChannelPublicationForm }, polls] = await Promise.all([
      onDemand(import("./channel-publication-form")),
      readPolls(),
      verify(),
    ]);
    if (!panel.isCurrent()) return false;
    // the server has just confirmed the signed-in account
    if ((await claimDevice(store, owner, true)) === null) return false;

    const transport = createFileTransport(owner);
    const options: ChannelPublicationOptions = {
      getOwner: app.getOwner,
      // after a lost answer the worker refuses every write until the server confirms who is signed in
      verify: () => Promise.all([transport.verify(), verify()]),
      // The file goes through the transport and not through `request`, so the check of the panel
      // is repeated here.
      async upload(file, more) {
        if (!panel.isCurrent()) throw new Error("Экран изменился");
        return transport.upload(file, more);
      },
      post: (_, target, message) => postChannelPublication(request, owner, target, message),
      configure: (_, target, post, actions) => request("/api/channel-posts/options", { group: target, post, actions }),
    };
    const publisher = createPublisher(options, store);
    const form = await mountChannelPublicationForm({
      panel,
      // May be called after the panel has closed, and is then shown only if the same account is
      // still signed in.
      notice: (text, visibleMs) => app.getOwner() === owner && app.notice(text, visibleMs),
      group,
      publisher,
      polls,
      prepareFile,
      onPublished(receipt, post) {
        panel.close();
        onPublished(receipt, post);
      },
      store,
    });
    // The form returns nothing when the panel was closed during mounting.
    return form !== undefined;
  } catch (error) {
    // Once the panel is closed, its failure concerns nobody, so the result is a plain false.
    if (!panel.isCurrent()) return false;
    panel.close();
    throw error;
  }
}

/** Shows the new post if its channel is still open. */
export async function refreshPublishedChannel(app: App, owner: string, target: string, post: string): Promise<void> {
  // Jumps only within the channel that is still open, so that a user who has moved on isn't pulled
  // back.
  if (app.getOwner() === owner && isChatOpen(app, target)) await app.press({ chat: target, historyJump: post });
}

export const openSection = (app: App) => ({
  actions: {
    async channelPublisher(target: string): Promise<void> {
      const owner = app.getOwner();
      const group = app.state.chats.find(({ id }) => id === target);
      if (!owner || !group) return;
      await openChannelPublisher({
        app,
        group,
        // The video code is loaded only when a file has been chosen.
        prepareFile: async (file) => (await onDemand(import("../media/video"))).prepareAttachment(file),
        async onPublished(receipt, post) {
          const trouble = publicationTrouble(receipt);
          if (trouble) app.notice(trouble, 15_000);
          // A post that is already gone can't be jumped to. If the jump itself fails, that becomes
          // a notice, because the publication is done all the same.
          if (!receipt.isGone)
            await refreshPublishedChannel(app, owner, target, post).catch((error) => app.notice(messageOf(error)));
        },
      });
    },
  },
});
