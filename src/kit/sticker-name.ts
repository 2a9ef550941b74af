/** Stickers travel as photos: their file names tell them apart. */
export const isStickerName = (name = ""): boolean => /^quilba-(photo-sticker|sticker-\d)\.png$/.test(name);
