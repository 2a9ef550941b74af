/** Whether a photo is a sticker. Stickers are sent as photos, and only their file names differ. */
export const isStickerName = (name = ""): boolean => /^quilba-(photo-sticker|sticker-\d)\.png$/.test(name);
