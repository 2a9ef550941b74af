export const mostPhotoBytes = 3 * 1024 * 1024;

/** What the server takes as the photo of an account. */
export const isProfilePhoto = (photo: Blob | null | undefined): photo is Blob =>
  !!photo && /^image\/(jpeg|png)$/.test(photo.type) && photo.size > 0 && photo.size <= mostPhotoBytes;

const side = 320;

/** The middle of a picture as a square JPEG; without what the camera has written into the file, such as the place. */
export async function prepareProfilePhoto(file: Blob): Promise<Blob> {
  const picture = await createImageBitmap(file);
  try {
    const { width, height } = picture;
    const scale = side / Math.min(width, height);
    const canvas = document.createElement("canvas");
    canvas.width = side;
    canvas.height = side;
    const context = canvas.getContext("2d");
    if (!context) throw new Error("no canvas");
    context.fillStyle = "#fff"; // a JPEG has no transparent parts
    context.fillRect(0, 0, side, side);
    context.imageSmoothingQuality = "high";
    const [shownWidth, shownHeight] = [width * scale, height * scale];
    context.drawImage(picture, (side - shownWidth) / 2, (side - shownHeight) / 2, shownWidth, shownHeight);
    return await new Promise((resolve, reject) => {
      const take = (photo: Blob | null) => (photo ? resolve(photo) : reject(new Error("no photo")));
      canvas.toBlob(take, "image/jpeg", 0.9);
    });
  } finally {
    picture.close();
  }
}
