/*
 * Builds the two forms behind the publish action: a status form on the stories route, a post form
 * on other routes. A status is saved as a draft, put in the device's queue, and sent by
 * `sendStory` after its form has closed. When the device has no room, a store made for this one
 * status takes the place of the usual one, and the sending is awaited while the form is still
 * there. A post has no queue and goes through `createDirectPublication`. Both forms keep the owner
 * taken at the press and compare it with `getOwner()` before they change the route.
 */
import { createProfileNeed } from "../account/profile-need";
import type { App } from "../app/app";
import { needOwner } from "../app/need-owner";
import { sendByButton } from "../forms/by-button";
import { FieldError } from "../forms/field-error";
import { createFormRun } from "../forms/form-run";
import { tellWhenLeft } from "../forms/left-form";
import { openPanel, type Panel } from "../forms/panel";
import { isOutOfRoom, messageOf } from "../kit/records";
import { checkPhoto } from "../media/resize";
import { publicationAudiences } from "../model/publication";
import { readStatusDays } from "../model/status-life";
import { takenNowhere } from "../outbox/unstored-message";
import { claimDevice } from "../store/device-claim";
import { accountChanged } from "../store/device-record";
import * as offlineStore from "../store/offline-store";
import { createPassingDevice } from "../store/passing-device";
import { bindLocationFields } from "../territory/location-fields";
import { storyAudience } from "./demo-header-context";
import { createDemoStoryDrafts, demoStoryDrafts, isStoryVideo, type StoryDrafts } from "./demo-story-drafts";
import { bindStoryFormDraft, type StoryFormState, storyRadius } from "./demo-story-form-draft";
import { awaitLastWord, createDirectPublication } from "./direct-publication";
import type { FeedPost } from "./feed-post";
import { bindPublicationMaterial, type Material } from "./publication-material";
import { bindPublicationPrivacy } from "./publication-privacy-form";
import { postForm, showKind, storyForm } from "./story-composer-form";
import { bindStoryComposerTools } from "./story-composer-tools";
import type { StoryPublication } from "./story-publication";
import { createStoryPublisher, storyPublisher } from "./story-publisher";
import type { StoryQueueEntry } from "./story-records";

interface StoryToPublish {
  owner: string;
  form: HTMLFormElement;
  material: Material;
  values: StoryFormState;
  /** False once its author has given it up. */
  isWanted: () => boolean;
}

/** «＋ Опубликовать»: a status is queued on the device, everything else goes straight to the server. */
export function openSection(app: App) {
  const { state, notice, api, getOwner } = app;
  const { needProfile } = createProfileNeed(app);
  const publisher = storyPublisher(app);
  const formOf = ({ root }: Panel) => root.querySelector("#postForm") as HTMLFormElement;

  // Saves first and queues second, because `enqueue` takes the saved draft. The defaults serve the
  // usual path. `publishInstead` passes its own drafts together with its own queue, and the two
  // must rest on the same store.
  async function queueStory(
    { owner, form, material: { file, clip }, values }: StoryToPublish,
    drafts: StoryDrafts = demoStoryDrafts,
    queue: StoryPublication = publisher,
  ): Promise<StoryQueueEntry> {
    const { storyId: id = "", body, country, city, district, lat, lng, duration, allow_comments } = values;
    // The audience is looked up in `publicationAudiences`, so a text outside that list becomes
    // undefined and isn't passed on. The radius is read from the form itself, the rest of the
    // place from `values`.
    const draft = await drafts.save({
      owner,
      id,
      body,
      file,
      clip,
      allowComments: allow_comments,
      audience: publicationAudiences.find((one) => one === values.audience),
      territory: { country, city, district, lat, lng, radius: storyRadius(form) },
    });
    return queue.enqueue(owner, draft, readStatusDays(duration));
  }

  /** A status that the device has no room for goes out at once. A film can't: making it small takes over the screen. */
  async function publishInstead(story: StoryToPublish, failure: unknown): Promise<StoryQueueEntry> {
    const { owner, form, material, isWanted } = story;
    // Only a lack of room leads on from here, and only for a text or a photo. Other failures are
    // thrown again unchanged, so the caller sees the first cause.
    if (!isOutOfRoom(failure) || (material.file && isStoryVideo(material.file))) throw failure;
    // Made anew for each status. The drafts and the publisher below are both built on it, so a
    // draft saved through one can be found by the other.
    const store = createPassingDevice(offlineStore);
    const drafts = createDemoStoryDrafts(store);
    // while its photo goes up, closing the form stops it again
    delete form.dataset.sending;
    // Each request of the passing publisher goes through `awaitLastWord` with `isWanted`, so
    // giving up counts before every call and not just once at the start.
    const publish: App["api"] = async (...call) => {
      await awaitLastWord(form, isWanted);
      return api(...call);
    };
    const passing = createStoryPublisher({ api: publish, getOwner }, { store, drafts });
    const { id } = await queueStory(story, drafts, passing);
    // A failure is thrown here, not merely told as in `sendStory`: `composeStory` then doesn't
    // reach its `panel.close()`, and the author keeps the form. An error after giving up goes on
    // as it came.
    const sent = await passing.send(owner, id).catch((error: unknown) => {
      throw isWanted() ? takenNowhere(error) : error;
    });
    // `send` gives null for an entry cancelled on the way. There is no published entry to return
    // then, so the run has to end as a failure.
    if (!sent) throw new Error("Эта Stories отменена. Откройте форму заново.");
    return sent;
  }

  async function tellPublished(owner: string): Promise<void> {
    // The upload may outlast a change of account, and the notice would then appear to somebody
    // else. The route is run again only while stories are on the screen, so a user who has moved
    // on stays where they are.
    if (getOwner() !== owner) return;
    notice("Stories опубликована.");
    if (state.route === "stories") await app.route("stories");
  }

  /** Starts at once, because making the file smaller needs the open screen. The upload can wait for a network. */
  async function sendStory(owner: string, id: string): Promise<void> {
    // Failures are caught here, because the caller starts this with `void` and awaits nothing.
    try {
      const sent = await publisher.send(owner, id);
      // A null from a cancelled entry, or an entry with another status, ends in silence.
      if (sent?.status === "published") await tellPublished(owner);
    } catch (error) {
      // Another sentence follows the reason, so it needs a closing mark: «Нет связи» becomes «Нет
      // связи.», while a text that ends in a mark stays as it is.
      const reason = messageOf(error).replace(/[^.!?…]$/, "$&.");
      if (getOwner() === owner) notice(`Отправка приостановлена: ${reason} Материал сохранён на устройстве.`);
    }
  }

  /** Something has to be shown: words, or the material. */
  function needContent(form: HTMLFormElement, file: unknown): void {
    // Spaces and line breaks alone count as no text. The error carries the text field even when no
    // file was chosen either.
    const body = form.elements.namedItem("body") as HTMLTextAreaElement;
    if (!file && !body.value.trim()) throw new FieldError("Добавьте текст, фото или видео.", body);
  }

  function composeStory(owner: string): void {
    const profile = state.me?.profile ?? null;
    const panel = openPanel(app, { title: "Stories", content: storyForm(profile), owner });
    const { isCurrent } = panel;
    const form = formOf(panel);
    sendByButton(form);
    bindStoryComposerTools(form);
    bindLocationFields(form, app);
    const material = bindPublicationMaterial(form, {
      notice,
      isCurrent,
      // the form's draft has no file, so closing must ask first once one is chosen
      onChange: () => form.toggleAttribute("data-draft", !material.get().file),
    });
    // set before the draft is bound, or it would count as an edit; the account's setting follows later
    (form.elements.namedItem("audience") as HTMLSelectElement).value = storyAudience(owner);
    const draft = bindStoryFormDraft(form, form.querySelector("[data-draft-status]") as HTMLElement, {
      owner,
      isCurrent,
      // The list is read at each call, so an entry queued after the form was opened is found, too.
      isQueued: async (id) => (await publisher.list(owner)).some((entry) => entry.id === id),
    });
    // Chained to the draft to keep an order: the default audience, then the kept draft, then the
    // account's setting.
    const privacy = draft.then(() =>
      bindPublicationPrivacy(form, { request: (path, body) => api(path, body, owner), isCurrent, notice }),
    );

    /** A text that the device has kept goes out all the same: closing its form has asked nothing. */
    const isWanted = () => isCurrent() || form.matches("[data-draft]:not([data-unkept])");

    createFormRun(notice, { endsWithForm: true, holds: true })("#postForm", async () => {
      // The material is read once, after `needClip` has settled. The rest of the run uses
      // `chosen`, so the checks and the saved draft concern the same file.
      await material.needClip();
      const chosen = material.get();
      if (chosen.file && !isStoryVideo(chosen.file)) checkPhoto(chosen.file);
      needContent(form, chosen.file);
      const { submit } = await draft;
      const { needSaved } = await privacy;
      await tellWhenLeft(needSaved, { isCurrent, notice, text: "Stories не опубликована." });
      // Asked after the waits above, as the account can change during each of them. Without it the
      // status would be saved for `owner` under another account.
      if (getOwner() !== owner) throw accountChanged();
      if ((await claimDevice(offlineStore, owner)) === null) throw new Error("Не удалось открыть локальное хранилище");
      const entry = await submit(async (values) => {
        const story = { owner, form, material: chosen, values, isWanted };
        // For a chosen file `onChange` has taken `data-draft` away, so closing the form gives the
        // status up. A kept text stays wanted after closing.
        await awaitLastWord(form, isWanted);
        return queueStory(story).catch((error: unknown) => publishInstead(story, error));
      });
      // An entry is already published when `publishInstead` has sent it, or when `enqueue` has
      // found the same status published before. Nothing is left to send then.
      const isOut = entry.status === "published";
      if (isCurrent()) {
        panel.close();
        if (!isOut) notice("Stories сохранена и поставлена на отправку.");
      }
      // Not awaited, so the form's run can end while the upload goes on. Both functions check the
      // owner themselves.
      void (isOut ? tellPublished(owner) : sendStory(owner, entry.id));
    });
  }

  function composePost(owner: string, kind: FeedPost["kind"]): void {
    // Remembered from the opening: after publishing, the route is run again only if the user is
    // still on it.
    const { route } = state;
    const profile = state.me?.profile ?? null;
    const panel = openPanel(app, { title: "Новая публикация", content: postForm(profile, kind), owner });
    const { isCurrent } = panel;
    const form = formOf(panel);
    sendByButton(form);
    bindLocationFields(form, app);
    form.addEventListener("change", () => showKind(form));
    // Called once by hand, because the kind set at the opening fires no change event.
    showKind(form);
    const material = bindPublicationMaterial(form, { notice, isCurrent });
    const publish = createDirectPublication({ api, notice, owner, form, material, isCurrent });
    // a closed form uploads no photo and publishes nothing
    createFormRun(notice, { endsWithForm: true })("#postForm", async () => {
      needContent(form, material.get().file);
      // A false result leaves the form open with what was entered.
      if (!(await publish())) return;
      panel.close();
      if (state.route === route && getOwner() === owner) await app.route(route);
    });
  }

  return {
    actions: {
      async composePost(kind: string): Promise<void> {
        const owner = needOwner(app);
        // When this says no, the press ends here. The callback can repeat it later with the same
        // kind.
        if (!needProfile(() => app.press({ composePost: kind }))) return;
        // The route decides, not `kind`, which is ignored for a status.
        if (state.route === "stories") composeStory(owner);
        else composePost(owner, kind as FeedPost["kind"]);
      },
    },
  };
}
