import { createChanges } from "../forms/changes";
import { type LeftForm, tellWhenLeft } from "../forms/left-form";
import { orElse, reportFault, unheard } from "../kit/faults";
import { isRecord, messageOf, statusOf } from "../kit/records";
import { sameData } from "../kit/same-data";
import type { ProfileAccountType } from "../model/profile-fields";
import { profileAccountType, profileInformationLimit, validateProfileInformation } from "./profile-information-policy";
import { isProfilePhoto } from "./profile-photo";

export interface ProfileIdentityState {
  /** The details have been read. */
  ready: boolean;
  loading: boolean;
  captionBusy: boolean;
  photoBusy: boolean;
  caption: string;
  photo: Blob | null;
  message: string;
  accountType: ProfileAccountType;
  captionLimit: number;
}

export interface ProfileSaved {
  owner: string;
  kind: "caption" | "avatar" | "birth";
}

export interface ProfileIdentityOptions extends Pick<LeftForm, "notice"> {
  owner: string;
  isCurrent: (owner: string) => boolean;
  readDetails: (owner: string) => Promise<unknown>;
  readAvatar: (owner: string) => Promise<Blob>;
  saveCaption: (owner: string, caption: string, type: ProfileAccountType) => Promise<unknown>;
  saveAvatar: (owner: string, photo: Blob) => Promise<unknown>;
  /** Null when the user has changed their mind. */
  editPhoto: (file: Blob) => Promise<Blob | null>;
  onState: (state: ProfileIdentityState) => void;
  onSaved: (saved: ProfileSaved) => void;
}

type Information = Pick<ProfileIdentityState, "caption" | "accountType">;

function informationOf(details: unknown): Information {
  const { caption, accountType }: Record<string, unknown> = isRecord(details) ? details : {};
  return { caption: String(caption ?? ""), accountType: profileAccountType(accountType ?? "personal") };
}

const isSaved = (reply: unknown) => isRecord(reply) && reply.ok === true;

/** Photo, account type and caption of one account: loads them and saves each on its own. Late answers are dropped. */
export function createProfileIdentityController(options: ProfileIdentityOptions) {
  const { owner, isCurrent, onState, onSaved, notice } = options;
  let isClosed = false;
  /** Goes up when a photo is chosen: the stored one that is still being loaded is then dropped. */
  let photoVersion = 0;
  /** The reading or saving of caption and type that was begun last. */
  let running: Promise<unknown> = Promise.resolve();
  let changes = createChanges(informationOf(null));
  const state: Omit<ProfileIdentityState, "captionLimit"> = {
    ready: false,
    loading: false,
    captionBusy: false,
    photoBusy: false,
    caption: "",
    photo: null,
    message: "",
    accountType: "personal",
  };

  const isOpen = () => !isClosed && isCurrent(owner);

  function setState(change: Partial<typeof state>): void {
    Object.assign(state, change);
    if (isOpen()) onState({ ...state, captionLimit: profileInformationLimit(state.accountType) });
  }

  const left = (what: string): LeftForm => ({ isCurrent: isOpen, notice, text: `Нет подтверждения, что ${what}.` });

  function announce(kind: ProfileSaved["kind"]): void {
    try {
      onSaved({ owner, kind });
    } catch (error) {
      reportFault(error);
      // a listener has failed, the saving hasn't
    }
  }

  async function loadPhoto(): Promise<void> {
    const version = photoVersion;
    const photo = await options.readAvatar(owner).catch(orElse(null));
    if (!isOpen() || version !== photoVersion) return;
    setState(photo ? { photo } : { message: "Фото не загрузилось. Данные профиля доступны." });
  }

  /** Answers whether there is a photo. */
  async function loadDetails(): Promise<boolean> {
    const details = await options.readDetails(owner);
    if (!isOpen()) return false;
    const information = informationOf(details);
    changes = createChanges(information);
    setState({ ...information, ready: true, message: "" });
    return isRecord(details) && details.avatar === true;
  }

  /** Puts the changes over what the server has now. */
  async function saveChanges(now: Information): Promise<Information> {
    const newest = informationOf(await options.readDetails(owner));
    // a text that another device has saved for the old type may be too long for the new one: it has to be seen
    setState(newest);
    const next = changes(newest, now);
    const isDone = sameData(next, newest) || isSaved(await options.saveCaption(owner, next.caption, next.accountType));
    if (!isDone) throw new Error("Нет подтверждения от сервера. Сохраните ещё раз.");
    // the form stays open: from now on this is what it has shown
    changes = createChanges(next);
    return next;
  }

  /** Fails with the reason: status 400 when caption and type can't be saved as they are. */
  async function saveInformation(value: unknown, type: unknown): Promise<void> {
    let message = "Сведения не сохранены. Текст оставлен в форме.";
    try {
      const accountType = profileAccountType(type);
      const now = { caption: validateProfileInformation(value, accountType), accountType };
      setState({ captionBusy: true, message: "Сохраняем сведения…" });
      setState(await saveChanges(now));
      message = "Тип аккаунта и сведения сохранены.";
    } catch (error) {
      if (statusOf(error) === 400) message = messageOf(error);
      throw error;
    } finally {
      setState({ message, captionBusy: false });
    }
    if (isOpen()) announce("caption");
  }

  return {
    async load(): Promise<void> {
      if (!isOpen() || state.loading) return;
      setState({ loading: true, message: "Загружаем профиль…" });
      try {
        const details = loadDetails();
        running = details;
        if (await details) await loadPhoto();
      } catch (error) {
        reportFault(error);
        setState({ message: "Не удалось загрузить сведения. Нажмите «Повторить»." });
      } finally {
        setState({ loading: false });
      }
    },

    /** True only when caption and type are saved. */
    async caption(value: unknown, type: unknown = state.accountType): Promise<boolean> {
      if (!isOpen() || !state.ready || state.captionBusy) return false;
      const saving = tellWhenLeft(() => saveInformation(value, type), left("сведения профиля сохранены"));
      running = saving;
      return saving.then(isOpen, orElse(false));
    },

    /** The same with the form around them, whose `read` says what stands in it. Fails with the reason. */
    async saveWithForm(read: () => { caption: string; type: string }): Promise<void> {
      await running.catch(unheard);
      // only then the fields hold what is stored
      if (!state.ready) await loadDetails();
      const { caption, type } = read();
      await saveInformation(caption, type);
    },

    /** True only when the new photo is saved. */
    async photo(file: Blob | null | undefined): Promise<boolean> {
      if (!isOpen() || !state.ready || state.photoBusy) return false;
      if (!isProfilePhoto(file)) {
        setState({ message: "Выберите JPEG или PNG до 3 МБ." });
        return false;
      }
      photoVersion += 1;
      setState({ photoBusy: true, message: "" });
      try {
        const photo = await options.editPhoto(file);
        if (!photo || !isOpen()) return false;
        if (!isProfilePhoto(photo)) throw new Error("no photo");
        setState({ message: "Сохраняем фото…" });
        const reply = await tellWhenLeft(() => options.saveAvatar(owner, photo), left("фото профиля сохранено"));
        if (!isSaved(reply)) throw new Error("not saved");
        setState({ photo, message: "Фото профиля сохранено." });
        // the rest of the app shows it, also when the form was closed meanwhile
        announce("avatar");
        return isOpen();
      } catch (error) {
        reportFault(error);
        setState({ message: "Фото не сохранено. Прежняя фотография остаётся." });
        return false;
      } finally {
        setState({ photoBusy: false });
      }
    },

    close(): void {
      isClosed = true;
    },
  };
}
