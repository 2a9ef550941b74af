/*
 * Downloads the messages, then wraps them in the same pair of steps, `send` and `cancel`,
 * whichever chooser is used. If either plugin is absent, the browser's path is taken.
 */
import {
  type MessageShareOptions,
  prepareMessageShare,
  requireChooser,
  type ShareableMessage,
  sharePreparedMessage,
} from "./message-external-share";
import { createNativeMessageShare, type PreparedShare } from "./message-native-share";

/** Prepares messages for the chooser of this device: the phone's own inside the Android shell, else the browser's. */
export async function prepareShare<Message extends ShareableMessage>(
  messages: readonly Message[],
  options: MessageShareOptions<Message>,
  { filesystem, share }: QuilbaPlugins = window.QuilbaPlugins ?? {},
): Promise<PreparedShare> {
  const { isCurrent } = options;
  const payload = await prepareMessageShare(messages, options);
  if (!filesystem || !share) {
    // Fails here already, before anyone is offered a button that couldn't work.
    requireChooser(payload);
    // Nothing was written to the device, so cancelling has nothing to remove.
    return { send: () => sharePreparedMessage(payload, { isCurrent }), cancel: async () => undefined };
  }
  const phone = createNativeMessageShare({ filesystem, share, isCurrent });
  await phone.cleanExpired();
  return phone.prepare(payload);
}
