/*
 * Shows the reader's own profile in the app's dialog and saves what he changes in it. The opening
 * reads the account, draws the markup and adds the caption panel, the territory rows and the kept
 * draft. A saving collects the values, reads the server's newest state, merges the changes made
 * here into it and writes caption, public identity, profile and dating consent in that order. The
 * account signed in at the start owns all of this, and the requests fail once another has taken
 * its place. An old copy is shown without a submit handler.
 */
import type { App, CurrentAccount, OwnProfile } from "../app/app";
import { createChanges } from "../forms/changes";
import { createCopyText } from "../forms/copy-text";
import { FieldError, showField, unfold } from "../forms/field-error";
import { heldForm, readFormData } from "../forms/form-data";
import { createFormRun, type FormRecord } from "../forms/form-run";
import { announce } from "../kit/announce";
import { isEditedField } from "../kit/edited-forms";
import { orElse } from "../kit/faults";
import { type FreshReadOptions, readFresh } from "../kit/fresh-read";
import { elementOf, html } from "../kit/html";
import { createLifetime } from "../kit/lifetime";
import { partsOf } from "../kit/parts";
import { isRecord, messageOf, statusOf, textOf } from "../kit/records";
import { readFailed } from "../kit/request-json";
import { emptyTerritory, readTerritories } from "../territory/profile-territories";
import { followAdultAge } from "./adult-age";
import { nameInProfile, type ProfileValues, profileRequest, profileValues, savedProfile } from "./own-profile";
import { keepProfileChanges } from "./profile-draft";
import { type Contact, type PublicIdentity, profileForm } from "./profile-form-markup";
import { mountProfileIdentityPanel } from "./profile-identity-panel";
import { createTerritoryRows } from "./territory-rows";

export interface ProfileFormOptions extends Pick<FreshReadOptions, "fetcher"> {
  app: App;
  /** The public address of the service, for the invitation. */
  site?: string;
  /** Whether something else has been begun in a dialog since the form was asked for. */
  isTaken?: () => boolean;
}

/**
 * Anything but an object counts as an empty one, so a missing reply doesn't throw here.
 */
function readIdentity(value: unknown): PublicIdentity {
  const { nickname, phone_visibility, phone }: Record<string, unknown> = isRecord(value) ? value : {};
  return { nickname: textOf(nickname), phone_visibility: textOf(phone_visibility), phone: textOf(phone) };
}

/**
 * Entries that aren't objects are dropped, and a reply without a list gives an empty array.
 */
function readContacts(value: unknown): Contact[] {
  const contacts = isRecord(value) && Array.isArray(value.contacts) ? value.contacts : [];
  return contacts.filter(isRecord).map(({ id, name }) => ({ id: textOf(id), name: textOf(name) }));
}

/**
 * Shows the form of the own profile. It belongs to one account from its first read to its last save. Whoever was sent
 * here for one field, by its name, finds it unfolded and with the focus. False: its place is taken.
 */
export async function openProfileForm(options: ProfileFormOptions, wanted = ""): Promise<boolean> {
  const { app, site = location.origin, fetcher, isTaken = () => false } = options;
  const owner = app.getOwner();
  // With nobody signed in there is nothing to show. True keeps the editor from trying again after
  // the dialogs close.
  if (!owner) return true;

  const isCurrent = (account: string) => app.getOwner() === account;
  function needSameAccount(): void {
    if (app.getOwner() !== owner) throw new Error("Аккаунт изменился. Откройте профиль заново.");
  }
  // The check before the call keeps a request from going out for another account; the one after it
  // keeps a late reply from being used.
  async function forAccount<Reply>(call: () => Promise<Reply>): Promise<Reply> {
    needSameAccount();
    const reply = await call();
    needSameAccount();
    return reply;
  }
  const write = (path: string, body: unknown) => forAccount(() => app.api(path, body, owner));
  // Null stands both for a reply about another account and for an account without a profile.
  const profileOf = (reply: unknown) =>
    isRecord(reply) && reply.id === owner ? (reply as unknown as CurrentAccount).profile : null;

  /** A newcomer may have switched his calls off before he has a profile. */
  const profileIn = (reply: unknown, communication: unknown): Partial<OwnProfile> =>
    profileOf(reply) ?? { allow_calls: !isRecord(communication) || communication.calls !== false };

  // Read at the opening and again at each saving. Both places take the replies apart by position,
  // so the order has to stay.
  const paths = ["me", "public-identity", "communication-preferences?peer=*"];
  const {
    replies: [account, names, communication, lists],
    isFresh,
  } = await forAccount(() => readFormData(app, owner, [...paths, "privacy"], { fetcher }));
  const profile = profileIn(account, communication);
  // only the server can tell that there is no profile yet
  if (!isFresh && !profile.name) throw new Error(readFailed);
  const identity = readIdentity(names);
  // The identity exists even without a reply, for the comparisons further down. The markup gets
  // null then, so the part is left out instead of shown empty.
  const markup = profileForm(profile, names ? identity : null, lists ? readContacts(lists) : null);
  const retry = html`<button class="secondary" type="button" data-edit-profile="${wanted}">Повторить</button>`;
  // Asked right before the dialog is filled, with no await between, so nothing can slip in
  // unnoticed.
  if (isTaken()) return false;
  const dialog = app.modal(
    profile.name ? "Мой профиль" : "Знакомство с QUILBA",
    isFresh ? markup : heldForm(markup, retry),
  );

  const form = dialog.querySelector("#profileForm") as HTMLFormElement;
  const part = partsOf(form);
  const panel = mountProfileIdentityPanel(form, {
    owner,
    name: profile.name ?? "",
    isCurrent,
    read: (path) => forAccount(() => (isFresh ? readFresh(path, owner, { fetcher }) : app.api(path, undefined, owner))),
    write,
    notice: app.notice,
    onSaved: (detail) => announce(window, "quilba-own-profile-updated", detail),
  });
  const territories = createTerritoryRows(part("#territoryRows"), app.notice);
  for (const territory of readTerritories(profile)) territories.add(territory);
  const field = wanted && form.elements.namedItem(wanted);
  // An unknown name finds null, and a name shared by several boxes finds a list. Neither is an
  // element, so the focus stays where it is.
  if (field instanceof HTMLElement) showField(field);
  // What follows serves changing and saving, which an old copy doesn't allow.
  if (!isFresh) return true;
  const life = createLifetime();
  // Ends what hangs on this form, the watch on the age and the draft, when the dialog closes or
  // shows something else.
  life.listen(dialog, ["close", "replaced"], life.end);
  const dating = part<HTMLFieldSetElement>("#datingConsent");
  followAdultAge(app, life, (isAdult) => {
    // Hiding alone would still send a ticked box; disabling keeps it out of the fields.
    dating.hidden = dating.disabled = !isAdult;
  });
  part("#addTerritory").onclick = () => territories.add(emptyTerritory);

  part("[data-share-my-nick]").onclick = async () => {
    const nickname = part<HTMLInputElement>('[name="nickname"]').value.trim().replace(/^@/, "");
    // Compared with the nickname read at the opening, so one that has just been typed isn't shared
    // before it is saved.
    if (!nickname || nickname.toLowerCase() !== identity.nickname) {
      return app.notice("Сначала сохраните профиль с этим ником");
    }
    await createCopyText(app)(`@${nickname} — найдите меня в QUILBA: ${site}/#people`);
  };

  const policy = part<HTMLSelectElement>('[name="invite_policy"]');
  const drawChoices = () => {
    // Hidden boxes keep their ticks, and these are still collected for the request.
    part("#inviteChoices").hidden = policy.value !== "selected";
  };
  policy.onchange = drawChoices;
  // Called once by hand, since no change event comes for the value that the form was drawn with.
  drawChoices();

  const ticked = (name: string) =>
    [...form.querySelectorAll<HTMLInputElement>(`[name="${name}"]:checked`)].map(({ value }) => value);

  // Throws before anything is sent if no role is ticked or a territory can't be read.
  function readValues(fields: FormRecord): ProfileValues {
    const text = (name: string) => textOf(fields[name]);
    const chosen = ticked("roles");
    if (chosen.length === 0) throw new FieldError("Выберите хотя бы одну роль", part("fieldset:has([name=roles])"));
    return {
      name: text("name"),
      roles: chosen,
      territories: territories.read(),
      invite_policy: text("invite_policy"),
      invite_allow: ticked("invite_allow"),
      allow_messages: ticked("allow_messages").length > 0,
      allow_calls: ticked("allow_calls").length > 0,
      courier: text("courier"),
      bio: text("bio"),
    };
  }

  /** Only a refusal belongs to a field; a failure on the way doesn't. */
  const refusedAt = (field: string, statuses: number[], text?: string) => (error: unknown) => {
    // Throws in either case, so the writes that would come next don't run.
    throw statuses.includes(statusOf(error)) ? new FieldError(text ?? messageOf(error), part(field)) : error;
  };

  const draft = keepProfileChanges({
    form,
    owner,
    territories,
    life,
    isCurrent: () => isCurrent(owner) && !document.body.hidden,
    onRestored() {
      // A restored change in a closed fold could be saved unseen, so its fold is opened.
      for (const field of form.elements) if (isEditedField(field)) unfold(field);
      form.prepend(
        elementOf(html`<p class="hint" role="status">Восстановлены изменения, которые ещё не сохранены.</p>`),
      );
    },
  });

  // Knows the identity as it was at the opening. A saving gives it the newest one and the typed
  // one, and what wasn't changed here follows the newest.
  const identityChanges = createChanges(identity);
  const shown = profileValues(profile);
  const profileChanges = createChanges(shown, nameInProfile);
  const saveProfile = async (fields: FormRecord): Promise<void> => {
    const values = readValues(fields);
    const readNewest = async () => {
      const reading = Promise.all(paths.map((path) => readFresh(path, owner, { fetcher })));
      // without an answer a newcomer goes on: hardly anybody fills in his first profile twice
      return profile.name ? reading : reading.catch(orElse([account, names, communication]));
    };
    const saveInformation = () =>
      panel
        .saveInformation()
        .catch(refusedAt("[data-profile-caption]", [400], "Проверьте тип аккаунта и лимит сведений."));
    // Both run at the same time, and a failure of either ends the saving before the nickname and
    // the profile are written.
    const [, [newest, newestNames, calls]] = await forAccount(() => Promise.all([saveInformation(), readNewest()]));
    const nickname = textOf(fields.nickname).trim().replace(/^@/, "").toLowerCase();
    const typed = { ...identity, nickname, phone_visibility: textOf(fields.phone_visibility) };
    // The phone is shown in the form but not changed there, so it is taken out of the body.
    const { phone: _, ...body } = identityChanges(readIdentity(newestNames), typed);
    // Comes before the profile, so a taken nickname stops the saving while the profile is still as
    // it was.
    await write("public-identity", body).catch(refusedAt('[name="nickname"]', [400, 409]));
    // «Звонки и голосовые» may have been saved above this form, and has drawn the box anew
    shown.allow_calls = part<HTMLInputElement>('[name="allow_calls"]').defaultChecked;
    const merged = profileChanges(profileValues(profileIn(newest, calls)), values);
    // two devices may each have removed the role that the other has kept
    const request = profileRequest(merged.roles.length > 0 ? merged : { ...merged, roles: values.roles });
    await write("profile", request);
    // An unticked or disabled box gives no field, so this runs on consent alone.
    if (fields.dating_consent) await write("dating", { action: "enable", consent: true });
    // the profile is saved: when it can't be read back now, what was sent stands for it
    const after = await forAccount(() => readFresh("me", owner, { fetcher }).catch(orElse(null)));
    const saved = profileOf(after) ?? savedProfile(request);
    // Set before the announcements, so their listeners already find the new profile.
    app.state.me = { id: owner, profile: saved };
    announce(window, "quilba-account-context-changed");
    void draft.forget();
    // The reader may have closed the form or opened something else meanwhile, and that must not be
    // closed for him.
    if (form.isConnected) dialog.close();
    app.notice("Профиль сохранён. Открыть его можно через «Мой профиль».");
    await app.route(app.state.route);
    // Comes after the route has been drawn with the new profile, so whoever waits for the profile
    // acts on the finished page.
    announce(window, "quilba-profile-ready");
  };
  // With holds the fields take no typing while the saving runs, so the form still shows what was
  // sent.
  createFormRun(app.notice, { holds: true })("#profileForm", async (fields) => {
    // whoever closes the form now finds his changes in it again after a failure, so nothing asks him
    form.dataset.draft = "";
    // The mark goes after success and failure alike; left in place, it would hide unsaved changes.
    await saveProfile(fields).finally(() => delete form.dataset.draft);
  });
  return true;
}
