/** Whether the Android shell can save a document where the user wants it. */
export const supportsNativeDocumentSave = (
  device: QuilbaDocumentSave | undefined = window.QuilbaDocumentSave,
): device is QuilbaDocumentSave =>
  [device?.begin, device?.append, device?.finish, device?.cancel].every((member) => typeof member === "function");

/** The largest document that the shell accepts. */
export const mostNativeBytes = 128 * 1024 * 1024;
