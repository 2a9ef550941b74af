/*
 * Transfers the photo of one account from and to `/api/avatar`, bound to the owner given at
 * creation. Reading and saving both ask `isCurrent` before the request and again after the answer,
 * and a result that comes too late ends as an error. A caller therefore gets either a result for
 * this owner or an exception.
 */
import { isRecord } from "../kit/records";
import { ApiError, type Fetcher, requestJson } from "../kit/request-json";
import { readPreviewBody } from "../media/preview-body";
import { largestAvatar } from "../model/largest-files";

export interface ProfileAvatarNetworkOptions {
  owner: string;
  /** Whether the page still works for this account. */
  isCurrent: (owner: string) => boolean;
  fetcher?: Fetcher;
}

/** Reads and saves the photo of one account. A switch of the account ends both, also in the middle of a download. */
export function createProfileAvatarNetwork({
  owner,
  isCurrent,
  fetcher = (url, options) => fetch(url, options),
}: ProfileAvatarNetworkOptions) {
  function needCurrent(): void {
    if (!isCurrent(owner)) throw new Error("Аккаунт изменился");
  }
  const headers = { "x-quilba-account": owner };

  return {
    async read(): Promise<Blob> {
      needCurrent();
      // The eight seconds cover the body, too, not just the headers.
      const response = await fetcher("/api/avatar", {
        headers,
        credentials: "same-origin",
        cache: "no-store",
        signal: AbortSignal.timeout(8_000),
      });
      needCurrent();
      // Parameters are cut off first: "image/png; q=1" counts as "image/png".
      const [type = ""] = (response.headers.get("content-type") ?? "").split(";");
      if (!response.ok || !/^image\/(jpeg|png)$/.test(type.trim())) throw new Error("Фото недоступно");
      // `needCurrent` goes along so that the owner can be checked during the download. An empty
      // result is reported as a photo over the limit.
      const photo = await readPreviewBody(response, largestAvatar, needCurrent);
      if (!photo) throw new Error("Фото слишком большое");
      return photo;
    },

    async save(account: string, photo: Blob): Promise<unknown> {
      // Keeps a photo meant for another account from being sent under this owner's header.
      if (account !== owner) throw new Error("Аккаунт изменился");
      needCurrent();
      const { response, data } = await requestJson(
        "/api/avatar",
        {
          method: "POST",
          headers: { ...headers, "content-type": photo.type },
          credentials: "same-origin",
          body: photo,
        },
        { fetcher, timeoutMs: 20_000 },
      );
      // An error here doesn't mean that nothing was saved: the server has answered already.
      needCurrent();
      if (!response.ok || !isRecord(data) || data.ok !== true) throw new ApiError("Фото не сохранено", response.status);
      return data;
    },
  };
}
