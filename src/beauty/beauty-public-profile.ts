/*
 * Lets a master edit the photo and contacts on a public card. The list loads the card and draws it
 * as a form. A save reads the newest card, lays the changes of this form over it and sends the
 * whole card back; the reply is then what the form counts its next changes from. The photo goes
 * its own way: it is sent when a file is chosen and emptied by a button.
 */
import { createChanges } from "../forms/changes";
import { drawFields } from "../forms/form-fields";
import { drawList } from "../frame/list-page";
import { readFresh } from "../kit/fresh-read";
import { html, type Markup } from "../kit/html";
import { isRecord, textOf } from "../kit/records";
import { type BeautyPage, startBeautyPage } from "./beauty-page";
import { readPhoto } from "./photo-in-form";
import { leadBack } from "./way-back";

/** A master's own card in the catalogue: how clients find and reach him. Nothing of it comes from his account. */

interface Card {
  /** The address of a picture; empty for none. */
  photo: string;
  address: string;
  phone: string;
  email: string;
}

function readCard(reply: unknown): Card {
  const { photo, address, phone, email }: Record<string, unknown> = isRecord(reply) ? reply : {};
  return { photo: textOf(photo), address: textOf(address), phone: textOf(phone), email: textOf(email) };
}

/**
 * A page can't preset a file field, so the present photo is shown above the form, with its own
 * button to remove it.
 */
const cardForm = ({ photo, address, phone, email }: Card): Markup => html`
  <header class="intro"><h2>Фото и контакты моей карточки</h2>
    <p>Их видит каждый, кто находит ваши услуги в каталоге. Из аккаунта сюда ничего не попадает: заполните только то, что хотите показать.</p></header>
  ${photo && html`<section class="card own-photo"><img class="photo" src="${photo}" alt="Фото специалиста"><button class="text-button danger" type="button" data-remove-photo>Убрать фото</button></section>`}
  <form id="card" class="card">
    <label>Фото специалиста<input name="photo" type="file" accept="image/jpeg,image/png,image/webp"></label>
    <label>Адрес, где вы принимаете<input name="address" maxlength="500" autocomplete="off" value="${address}"></label>
    <label class="half">Телефон для клиентов<input name="phone" type="tel" maxlength="40" autocomplete="off" value="${phone}"></label>
    <label class="half">Почта для клиентов<input name="email" type="email" maxlength="200" autocomplete="off" value="${email}"></label>
    <p class="hint">У услуг салона стоит адрес филиала.</p>
    <button type="submit">Сохранить</button></form>`;

async function start(page: BeautyPage): Promise<() => Promise<void>> {
  /** A form in which something is typed stays, with what it has shown, while others change the card. */
  const changesIn = new WeakMap<HTMLFormElement, ReturnType<typeof createChanges<Omit<Card, "photo">>>>();
  const follow = (form: HTMLFormElement, { address, phone, email }: Card) =>
    changesIn.set(form, createChanges({ address, phone, email }));

  // The change is a function because it has to work on the card as just read, not on the one drawn
  // earlier. The result is what the server answered.
  async function saveCard(change: (newest: Card) => Card): Promise<Card> {
    const newest = readCard(await readFresh("beauty/card", page.owner));
    return readCard(await page.api("beauty/card", change(newest)));
  }

  page.forms({
    async card({ form, fields: { address = "", phone = "", email = "" } }) {
      // Without a chosen file photo stays undefined, the last spread below adds nothing, and the
      // photo of the newest card remains.
      const [file] = (form.elements.namedItem("photo") as HTMLInputElement).files ?? [];
      const photo = file && (await readPhoto(file));
      const card = await saveCard((newest) => ({
        ...newest,
        ...changesIn.get(form)?.(newest, { address, phone, email }),
        ...(photo && { photo }),
      }));
      // the fields hold what the server has: they don't count as edited
      drawFields(form, { ...card });
      // Empties the file field too; otherwise the next save would send the same picture again.
      form.reset();
      follow(form, card);
      return "Карточка сохранена";
    },
  });
  page.buttons({
    async removePhoto() {
      // Takes the contacts from the newest card, so text typed but not saved in the form isn't
      // sent along.
      await saveCard((newest) => ({ ...newest, photo: "" }));
      return "Фото убрано";
    },
  });

  return drawList<Card>(page, {
    path: () => "beauty/card",
    read: readCard,
    show(card) {
      page.draw(cardForm(card));
      const form = page.content.querySelector<HTMLFormElement>("#card");
      // A form that stayed through a refresh keeps its first base. With the new card as base, its
      // old texts would pass for changes and overwrite what others have saved.
      if (form && !changesIn.has(form)) follow(form, card);
    },
  });
}

const catalog = "/beauty.html";
startBeautyPage({ back: catalog, start });
leadBack(catalog);
