import { changedList } from "../forms/changes";
import { type FormFields, fieldsOf, isBox } from "../forms/form-fields";
import { keepFields } from "../forms/kept-fields";
import { isEditedField } from "../kit/edited-forms";
import { orElse, unheard } from "../kit/faults";
import type { Lifetime } from "../kit/lifetime";
import { isRecord, recordsOf } from "../kit/records";
import { sameData } from "../kit/same-data";
import type { ProfileTerritory } from "../territory/profile-territories";
import { nameInProfile } from "./own-profile";
import type { createTerritoryRows } from "./territory-rows";

/**
 * Keeps what somebody changes in the form of his profile, in case its page goes: another window signs in to another account,
 * or the phone kills the page. Only the changes are kept, so that what was saved since elsewhere isn't undone. A form that is
 * closed on purpose leaves nothing.
 */

type Places = readonly ProfileTerritory[];

interface ProfileChanges {
  fields: FormFields;
  territories?: Places;
  /** What stood in the place of `territories`. The first drafts didn't note it. */
  before?: Places;
}

type Part = ReturnType<typeof fieldsOf>[number];

/** The fields by name, each box by its value, too. Caption and type of the account have no names: they are saved apart. */
function partsOf(form: HTMLFormElement): [key: string, field: Part][] {
  const apart = ["profile-caption", "profile-account-type"].flatMap((key): [string, Part][] => {
    const field = form.querySelector<Part>(`[data-${key}]`);
    return field ? [[key, field]] : [];
  });
  return [
    ...fieldsOf(form).map((field): [string, Part] => [
      isBox(field) ? `${field.name}=${field.value}` : field.name,
      field,
    ]),
    ...apart,
  ];
}

function readChanges(value: unknown): ProfileChanges {
  if (!isRecord(value) || !isRecord(value.fields)) throw new Error("Сохранённые изменения профиля не читаются");
  const placesOf = (list: unknown) =>
    Array.isArray(list) ? (recordsOf(list) as unknown as ProfileTerritory[]) : undefined;
  return {
    fields: value.fields as FormFields,
    territories: placesOf(value.territories),
    before: placesOf(value.before),
  };
}

export interface ProfileDraftOptions {
  form: HTMLFormElement;
  owner: string;
  territories: ReturnType<typeof createTerritoryRows>;
  /** Of the dialog. */
  life: Lifetime;
  /** The page still shows this account. */
  isCurrent: () => boolean;
  /** The form has got back what was changed. */
  onRestored: () => void;
}

/** Call it when the form shows what the server has. */
export function keepProfileChanges({ form, owner, territories, life, isCurrent, onRestored }: ProfileDraftOptions) {
  const stored = territories.list();

  function changesOf(): ProfileChanges {
    const edited = partsOf(form).filter(([, field]) => isEditedField(field));
    const fields = Object.fromEntries(edited.map(([key, field]) => [key, isBox(field) ? field.checked : field.value]));
    const places = territories.list();
    return sameData(places, stored) ? { fields } : { fields, territories: places, before: stored };
  }

  function fillForm(_: HTMLFormElement, changes: ProfileChanges): void {
    if (Object.keys(changes.fields).length === 0 && !changes.territories) return;
    const { territories: places, before = stored } = changes;
    if (places) territories.replace(changedList(stored, before, places, nameInProfile));
    for (const [key, field] of partsOf(form)) {
      const value = changes.fields[key];
      if (value === undefined) continue;
      if (isBox(field)) field.checked = value === true;
      else field.value = String(value);
      // other parts of the form follow some of the fields
      field.dispatchEvent(new Event("change", { bubbles: true }));
    }
    onRestored();
  }

  const kept = keepFields<ProfileChanges>(form, {
    owner,
    scope: "chat",
    target: "own-profile",
    maxLength: 16_000,
    read: readChanges,
    // nothing is sent under an id
    renew: (changes) => changes,
    valuesOf: changesOf,
    fillForm,
    isCurrent: () => !life.ended && isCurrent(),
  }).catch(orElse(null));
  const forget = async (): Promise<void> => (await kept)?.forget().catch(unheard);
  life.own(() => {
    // what is on its way may still come back
    if (isCurrent() && !("sending" in form.dataset)) void forget();
  });
  return { forget };
}
