import { largestAvatar } from "../model/largest-files";

/** What the server takes as the photo of an account. */
export const isProfilePhoto = (photo: Blob | null | undefined): photo is Blob =>
  !!photo && /^image\/(jpeg|png)$/.test(photo.type) && photo.size > 0 && photo.size <= largestAvatar;

/** The side of the square that is sent, in pixels. */
export const photoSide = 320;
