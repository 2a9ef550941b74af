/** A canvas as a JPEG that is small enough to be sent. */
export async function jpegOf(canvas: HTMLCanvasElement, name: string): Promise<File> {
  const photo = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, "image/jpeg", 0.9));
  if (!photo) throw new Error("Не удалось сделать снимок. Повторите.");
  return new File([photo], name, { type: photo.type });
}
