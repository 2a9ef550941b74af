import type { CallMode } from "../calls/call-records";
import { unheard } from "../kit/faults";
import { messageOf } from "../kit/records";
import type { AddressBookContact, AddressBookMatch } from "./address-book";
import { createContactCalls } from "./contact-calls";
import type { ContactActions } from "./contact-menu";
import type { ContactsPage } from "./contacts-page";
import { openMemberChat } from "./member-chat";
import { createPageMessages } from "./page-messages";
import { createVideoSending } from "./send-video";
import { shareContact } from "./share-contact";

/** What leads from an entry of the address book to somebody: into a conversation, or a call. */
export function createMemberActions(page: ContactsPage): ContactActions {
  const { owner, tell } = page;
  const messages = createPageMessages(owner);
  const calls = createContactCalls(page, messages);
  const sendVideo = createVideoSending(page, messages);
  // somebody may call while the page is open; without the code of calls a press asks for it again
  calls.ready().catch(unheard);

  const forMember =
    (act: (member: AddressBookMatch, name: string) => unknown) =>
    async ({ name }: AddressBookContact, match: AddressBookMatch | undefined): Promise<void> => {
      // what was told of the last one is over
      tell("");
      try {
        if (match) await act(match, name);
      } catch (error) {
        tell(messageOf(error));
      }
    };
  const call = (mode: CallMode) =>
    forMember(({ member, canCall }, name) =>
      canCall
        ? calls.call(member, name, mode)
        : tell("Контакт не разрешил входящие звонки. Можно написать ему в QUILBA."),
    );

  return {
    share: (contact) => shareContact(page, contact),
    write: forMember(({ member }) => {
      tell("Открываем…");
      return openMemberChat(page, member);
    }),
    audioCall: call("audio"),
    videoCall: call("video"),
    sendVideo: forMember(({ member }, name) => sendVideo(member, name)),
  };
}
