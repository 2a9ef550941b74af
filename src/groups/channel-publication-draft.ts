import { type FormDraft, openFormDraft } from "../forms/form-draft";
import { isId, uuid } from "../kit/ids";
import { isRecord, textOf } from "../kit/records";
import type { ChannelPostActions } from "../model/chat-records";
import { longestMessage } from "../model/longest-texts";
import { type FileRecord, readFileRecord } from "../store/kept-file";
import type { OfflineStore } from "../store/offline-store";
import { normalizePublicationActions } from "./publication-entries";
import { publicationTarget } from "./publication-files";

export interface ChannelPublicationDraft {
  /** Also the id of the post. */
  id: string;
  body: string;
  /** The draft is with the queue, and must not change until the publication has finished. */
  pending: boolean;
  actions: ChannelPostActions;
  attachment?: FileRecord & { path: string };
}

export const newPublicationDraft = (): ChannelPublicationDraft => ({
  id: uuid(),
  body: "",
  pending: false,
  actions: { comments: false, discuss: false, question: false, direct: false, pollId: null },
});

function readDraft(value: unknown): ChannelPublicationDraft {
  const isWhole =
    isRecord(value) &&
    isId(value.id) &&
    typeof value.body === "string" &&
    value.body.length <= longestMessage &&
    typeof value.pending === "boolean";
  if (!isWhole) throw new Error("Черновик публикации повреждён");
  const { id, body, pending, attachment } = value as unknown as ChannelPublicationDraft;
  const actions = normalizePublicationActions(value.actions);
  if (!isRecord(attachment)) return { id, body, pending, actions };
  return { id, body, pending, actions, attachment: { path: textOf(attachment.path), ...readFileRecord(attachment) } };
}

/**
 * Fails when the account has changed, or the stored draft can't be read. The draft outlives its form: text that was
 * typed right before closing is still saved.
 */
export const openPublicationDraft = (options: {
  owner: string;
  group: string;
  onRenewed: (value: ChannelPublicationDraft) => void;
  store: OfflineStore;
}): Promise<FormDraft<ChannelPublicationDraft>> =>
  openFormDraft({
    ...options,
    scope: "group",
    target: publicationTarget(options.group),
    maxLength: 8000,
    read: readDraft,
    renew: (value) => ({ ...value, id: uuid() }),
    freezes: true,
  });
