/*
 * Shows the public profile of the account that the query names as owner. The list gets that name
 * in place of a path, and an api of its own passes it to readPublicProfile, which reads the parts
 * through the api of the page.
 */
import { dropMissingPhotos, readPublicProfile, type ShownProfile } from "../account/demo-public-profile";
import type { Api } from "../app/app";
import { drawList } from "../frame/list-page";
import { html } from "../kit/html";
import { type BeautyPage, startBeautyPage } from "./beauty-page";
import { leadBack } from "./way-back";

/** Everything that a master shows to everybody: who books him may want to know him first. */

const peer = new URLSearchParams(location.search).get("owner") ?? "";

function start(page: BeautyPage): Promise<() => Promise<void>> {
  dropMissingPhotos(page.content);
  return drawList<ShownProfile>(page, {
    path: () => peer,
    api: ((path, _, account, options) =>
      readPublicProfile({
        peer: path,
        // The options of the single read come last and win over those of the list.
        read: (part, own) => page.api(part, undefined, account, { ...options, ...own }),
      })) satisfies Api,
    read: (profile) => profile as ShownProfile,
    show: ({ name, content }) =>
      page.draw(html`<article class="card public-profile"><h2 dir="auto">${name}</h2><div>${content}</div></article>`),
  });
}

const catalog = "/beauty.html";
startBeautyPage({ back: catalog, start });
leadBack(catalog);
