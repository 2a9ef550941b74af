import { reportFault } from "../kit/faults";

/** Shows the photos of other people. Initials stand there from the start, so the code is loaded after the first screen. */
export function createPeerPhotos(getOwner: () => string | null) {
  let loading: Promise<ReturnType<typeof import("./peer-avatars").createPeerAvatars>> | undefined;

  /** Fresh rows of the chat list say whose photo has changed. */
  return async (account: string, rows: readonly unknown[]): Promise<void> => {
    loading ??= import("./peer-avatars").then(({ createPeerAvatars }) => createPeerAvatars({ getOwner }));
    try {
      (await loading).refreshFromInbox(account, rows);
    } catch (error) {
      reportFault(error);
      // the next rows bring another try
      loading = undefined;
    }
  };
}
