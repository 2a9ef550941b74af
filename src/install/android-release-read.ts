import { isLacking, mayLack } from "../kit/may-lack";
import { isRecord } from "../kit/records";
import { requestJson } from "../kit/request-json";
import type { ReleaseState } from "../offline/release-state";
import { networkRead } from "../worker/network-read";

/** The Android package that the server has now. */
export interface MobileRelease extends ReleaseState {
  /** The path of the package on the own server. */
  url: string;
  /** The version as people read it. */
  version: string;
  /** The build number, which orders the releases. */
  versionCode: number | string;
  size: number;
  sha256: string;
}

/** Only such a path is ever offered as the app: no other folder, no other host. */
export const isPackagePath = (path: unknown): path is string =>
  typeof path === "string" && /^\/quilba-[a-z0-9.-]+\.apk$/.test(path);

export const isSha256 = (digest: unknown): digest is string =>
  typeof digest === "string" && /^[0-9a-f]{64}$/.test(digest);

type PackageName = Partial<Pick<MobileRelease, "url" | "sha256">>;

export const isSamePackage = (one: PackageName, other: PackageName): boolean =>
  one.url === other.url && one.sha256 === other.sha256;

/** The largest build number that Android knows. */
export const maxVersionCode = 2_147_483_647;

function isVersionCode(code: unknown): boolean {
  if (typeof code !== "number" && typeof code !== "string") return false;
  return /^\d+$/.test(String(code)) && Number(code) >= 1 && Number(code) <= maxVersionCode;
}

function isRelease(value: unknown): value is MobileRelease {
  if (!isRecord(value)) return false;
  const { url, version, versionCode, size, sha256 } = value;
  return (
    isPackagePath(url) &&
    isVersionCode(versionCode) &&
    typeof size === "number" &&
    Number.isSafeInteger(size) &&
    size > 0 &&
    isSha256(sha256) &&
    typeof version === "string" &&
    version.length >= 1 &&
    version.length <= 40
  );
}

/** What a user is told where the server has no package: nothing has failed. */
export const noPackageYet = "У вас актуальная версия QUILBA. Пакет для Android пока не опубликован.";

/**
 * Reads what the server offers, unchecked: callers compare it with the installed app before they fetch anything. Null
 * when there is no package.
 */
export async function readOfferedRelease(): Promise<Partial<MobileRelease> | null> {
  const { response, data } = await requestJson(
    "/mobile-release.json",
    { cache: "no-store", headers: mayLack },
    { timeoutMs: 8000 },
  );
  if (isLacking(response)) return null;
  if (!response.ok || !isRecord(data)) throw new Error("Не удалось проверить обновление");
  return data;
}

export interface ReleaseReadOptions {
  origin?: string;
  fetcher?: (request: Request) => Promise<Response>;
  /** The limit for each of the two requests. */
  timeoutMs?: number;
  signal?: AbortSignal;
}

/**
 * Reads what the server offers and asks for the package itself, too: a page must not lead anybody to a file that is
 * missing or is another one. Null when there is none. A late answer fails as a TimeoutError, a request that was called
 * off as an AbortError.
 */
export async function readAndroidRelease({
  origin = location.origin,
  fetcher,
  timeoutMs = 6000,
  signal,
}: ReleaseReadOptions = {}): Promise<MobileRelease | null> {
  const ask = <Result>(path: string, method: string, consume: (response: Response) => Promise<Result>) =>
    networkRead(new Request(new URL(path, origin), { method, headers: mayLack, cache: "no-store", signal }), {
      fetcher,
      timeoutMs,
      consume,
    });

  const answer = await ask("/mobile-release.json", "GET", async (response): Promise<{ release: unknown } | null> => {
    if (isLacking(response)) return null;
    if (!response.ok) throw new Error("Не удалось проверить данные сборки");
    return { release: await response.json() };
  });
  if (!answer) return null;
  const { release } = answer;
  if (!isRelease(release)) throw new Error("Не удалось подтвердить данные сборки");

  await ask(release.url, "HEAD", async ({ ok, headers }) => {
    if (!ok) throw new Error("Сервер пока не подтвердил доступность APK");
    const length = headers.get("content-length");
    const isOtherSize = length !== null && Number(length) !== release.size;
    if (isOtherSize || /text\/html/i.test(headers.get("content-type") ?? ""))
      throw new Error("Не удалось подтвердить файл APK");
  });
  return release;
}
