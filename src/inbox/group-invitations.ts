import type { ApiCallOptions, App } from "../app/app";
import { orElse } from "../kit/faults";
import { html, type Markup } from "../kit/html";
import { patchList } from "../kit/keyed-list";
import { isRecord } from "../kit/records";
import type { InboxRow } from "../model/chat-records";

interface GroupInvite {
  /** The group. */
  id: string;
  title: string;
  /** The name of the person who invites. */
  name: string;
}

const inviteRow = ({ id, title }: GroupInvite): Markup =>
  html`<button class="invite-row" type="button" data-invite-id="${id}"><span class="glyph">＋ </span>Приглашение: ${title}</button>`;

const requestsRow = ({ id, name, requests }: InboxRow): Markup =>
  html`<button class="invite-row" type="button" data-group-requests="${id}"><span class="glyph">＋ </span>Заявки на вступление: ${name} · ${requests}</button>`;

const isInvite = (value: unknown): value is GroupInvite =>
  isRecord(value) && [value.id, value.title, value.name].every((field) => typeof field === "string");

/**
 * Above the chat list: the invitations to groups, and the requests to join the user's own ones. `reload` shows the list
 * anew after an answer.
 */
export function createGroupInvitations(app: App, reload: () => Promise<void>) {
  let invites: GroupInvite[] = [];
  /** What the chat list said of them when they were last read for it. */
  let mark: string | null = null;

  function drawInvitations(): void {
    const area = document.querySelector("#invitations");
    if (!area) return;
    const asked = app.state.chats.filter(({ requests }) => requests);
    patchList<GroupInvite | InboxRow>(
      area,
      [...invites, ...asked],
      "data-invite-id",
      ({ id }) => id,
      (row) => ("requests" in row ? requestsRow(row) : inviteRow(row as GroupInvite)),
    );
  }

  /** Reads the invitations. When they don't come, the chat list does without them. */
  async function load(options?: ApiCallOptions): Promise<boolean> {
    const owner = app.getOwner();
    const reply = await app.api("group-invite", undefined, owner, options).catch(orElse(null));
    if (owner !== app.getOwner() || !Array.isArray(reply)) return false;
    invites = reply.filter(isInvite);
    drawInvitations();
    return true;
  }

  return {
    draw: drawInvitations,
    load,

    /** Reads them again when the chat list says that they are others. */
    async follow(next: string | null): Promise<void> {
      if (next !== mark && (await load({ serverFirst: true }))) mark = next;
    },

    forget(): void {
      invites = [];
    },

    ask(id: string): void {
      const invite = invites.find((one) => one.id === id);
      if (!invite) return;
      app.modal(
        "Приглашение в группу",
        html`<p>${invite.name} приглашает в «${invite.title}».</p><div class="dialog-actions" data-invite-group="${id}"><button class="primary" type="button" data-invite-answer="accept">Принять</button><button class="secondary" type="button" data-invite-answer="decline">Отклонить</button></div>`,
      );
    },

    async answer(action: string, button: HTMLButtonElement): Promise<void> {
      const group = button.closest<HTMLElement>("[data-invite-group]")?.dataset.inviteGroup;
      const owner = app.getOwner();
      await app.api("group-invite", { group, action }, owner);
      if (owner !== app.getOwner()) return;
      invites = invites.filter((invite) => invite.id !== group);
      drawInvitations();
      button.closest("dialog")?.close();
      await reload();
    },
  };
}

export type GroupInvitations = ReturnType<typeof createGroupInvitations>;
