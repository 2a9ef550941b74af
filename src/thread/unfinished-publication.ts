import type { OpenThread } from "../chats/open-thread";
import { unheard } from "../kit/faults";

/** Answers whether a publication of this account for the channel has stopped halfway. */
export type HasUnfinishedPublication = (owner: string, channel: string) => Promise<boolean>;

/** In the owner's channel: shows the way back to a publication that has stopped halfway. */
export function offerUnfinishedPublication(thread: OpenThread, hasUnfinished: HasUnfinishedPublication): void {
  const strip = thread.pane.querySelector<HTMLElement>("#unfinishedPublication");
  if (!strip) return;
  const show = async () => {
    const isLeft = await hasUnfinished(thread.owner, thread.address.target);
    if (thread.isOpen()) strip.hidden = !isLeft;
  };
  // without the device store there is nothing to go on with
  const follow = () => void show().catch(unheard);
  thread.life.listen(window, "quilba-publication-changed", follow);
  follow();
}
