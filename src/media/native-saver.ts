/** Whether the Android shell can write a document where the person wants it. */
export const supportsNativeDocumentSave = (
  device: QuilbaDocumentSave | undefined = window.QuilbaDocumentSave,
): device is QuilbaDocumentSave =>
  [device?.begin, device?.append, device?.finish, device?.cancel].every((member) => typeof member === "function");

/** The most that it takes. */
export const mostNativeBytes = 128 * 1024 * 1024;
