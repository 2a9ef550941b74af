/*
 * Runs the controller on faked reading and saving, so limits, late answers and closing can be
 * checked without a network. open() builds and loads one controller, records what reaches the save
 * functions and the notices, and hands out the last state drawn. Each test replaces only the
 * options it is about, then compares the returned boolean with the state, the saves or the
 * notices.
 */
import { expect, test, vi } from "vitest";
import {
  createProfileIdentityController,
  type ProfileIdentityOptions,
  type ProfileIdentityState,
} from "./profile-identity-controller";

/**
 * The bytes are all zero: size and type can be right, yet no decoder can read a picture from it.
 */
const photoOf = (size: number, type = "image/png") => new Blob([new Uint8Array(size)], { type });

async function open(options: Partial<ProfileIdentityOptions> = {}) {
  const saved: unknown[] = [];
  const notices: string[] = [];
  // A test changes the account by assigning context.owner, since isCurrent compares with it at
  // each call.
  const context = { owner: "anna" };
  let state = {} as ProfileIdentityState;
  const controller = createProfileIdentityController({
    owner: "anna",
    isCurrent: (owner) => owner === context.owner,
    readDetails: async () => ({ caption: "Привет", accountType: "business", avatar: false }),
    readAvatar: async () => photoOf(1),
    // push returns the new length, at least 1, so the expression goes on to the confirming reply.
    saveCaption: async (_, caption, type) => saved.push([caption, type]) && { ok: true },
    saveAvatar: async (_, photo) => saved.push(photo.size) && { ok: true },
    editPhoto: async (file) => file,
    onState: (next) => {
      state = next;
    },
    notice: (text) => void notices.push(text),
    onSaved: () => {},
    ...options,
  });
  const loading = controller.load();
  // A test with its own readAvatar may hold the photo back, and waiting here would then hang. It
  // gets the loading promise instead.
  if (!options.readAvatar) await loading;
  return { controller, loading, saved, notices, context, state: () => state };
}

// one sign for the reader, seven code points
const family = "👩‍👩‍👧‍👦";

// Signs are counted before trimming: two spaces and 49 letters make 51, one too many for a
// personal account. The good cases all differ from the stored details, as equal ones would be
// reported as saved without calling saveCaption.
test.each([
  [family.repeat(50), "personal", true],
  [family.repeat(51), "personal", false],
  ["а".repeat(120), "business", true],
  ["а".repeat(120), "personal", false],
  [`  ${"а".repeat(49)}`, "personal", false],
  ["а", "secret", false],
])("the caption %s for a %s account: %s", async (caption, type, isGood) => {
  const { controller, saved, state } = await open();
  expect(await controller.caption(caption, type)).toBe(isGood);
  expect(saved).toEqual(isGood ? [[caption.trim(), type]] : []);
  expect(state().message).toBe(
    isGood
      ? "Тип аккаунта и сведения сохранены."
      : type === "personal"
        ? "Сведения — до 50 символов"
        : "Выберите личный или бизнес-аккаунт",
  );
});

const limit = 3 * 1024 * 1024;
test.each([
  [photoOf(limit), true],
  [photoOf(limit + 1), false],
  [photoOf(0), false],
  [photoOf(10, "image/webp"), false],
])("a photo file %o: %s", async (file, isGood) => {
  const { controller, state } = await open();
  expect(await controller.photo(file)).toBe(isGood);
  expect(state().message).toBe(isGood ? "Фото профиля сохранено." : "Выберите JPEG или PNG до 3 МБ.");
});

test("a slow stored photo does not replace the one just chosen", async () => {
  let finish = (_: Blob) => {};
  const { controller, loading, state } = await open({
    readDetails: async () => ({ avatar: true }),
    // A
    readAvatar: () =>
      new Promise((resolve) => {
        // The executor runs as soon as readAvatar is called, so from then on finish answers the
        // pending read.
        finish = resolve;
      }),
  });
  // ready turns true before the stored photo is there, and photo() refuses until then.
  await expect.poll(() => state().ready).toBe(true);
  await controller.photo(photoOf(7));
  finish(photoOf(1));
  await loading;
  expect([state().photo?.size, state().loading]).toEqual([7, false]);
});

// The reply says ok, but the account has changed by then: onState is no longer called, so the last
// drawn caption stays.
test("what was begun for an account that is gone reaches nobody", async () => {
  const { controller, context, state } = await open({
    saveCaption: async () => {
      context.owner = "boris";
      return { ok: true };
    },
  });
  expect(await controller.caption("Новая")).toBe(false);
  expect(state().caption).toBe("Привет");
});

test("a file that is no picture leaves the old photo", async () => {
  const { controller, state } = await open({
    editPhoto: async (file) => {
      await createImageBitmap(file);
      return file;
    },
  });
  expect(await controller.photo(photoOf(10))).toBe(false);
  expect(state().message).toBe("Фото не сохранено. Прежняя фотография остаётся.");
});

test.each([
  ["caption", "Нет подтверждения, что сведения профиля сохранены. Нет связи"],
  ["photo", "Нет подтверждения, что фото профиля сохранено. Нет связи"],
] as const)("whoever has closed the form before its %s is saved learns that it isn't", async (kind, text) => {
  // It uses controller before its declaration, which works because it runs only once open() has
  // returned.
  const fail = async () => {
    controller.close();
    throw new Error("Нет связи");
  };
  const { controller, notices } = await open({ saveCaption: fail, saveAvatar: fail });
  expect(await (kind === "photo" ? controller.photo(photoOf(1)) : controller.caption("Новая"))).toBe(false);
  expect(notices).toEqual([text]);
});

// Unlike a caption, a saved photo is announced without asking whether the form is still open.
test("a photo that arrives after the form was closed is shown in the rest of the app", async () => {
  const onSaved = vi.fn();
  const saveAvatar = async () => {
    controller.close();
    return { ok: true };
  };
  const { controller } = await open({ saveAvatar, onSaved });
  await controller.photo(photoOf(1));
  expect(onSaved).toHaveBeenCalledWith({ owner: "anna", kind: "avatar" });
});
