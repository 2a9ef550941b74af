/** The largest files that the service takes, in bytes. */

const mebibyte = 1024 * 1024;

/** Sent in one request: a photo, a recording, a short video, a document. */
export const largestUpload = 15 * mebibyte;

/** Sent in pieces: a long video, any other file. */
export const largestFile = 512 * mebibyte;
export const largestPiece = 4 * mebibyte;

/** The photo of an account. */
export const largestAvatar = 3 * mebibyte;
