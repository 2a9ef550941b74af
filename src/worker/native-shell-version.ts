/** The native shell answers with files of its own package, and marks them with the release that they belong to. */

const shellName = /^quilba-shell-(\d{8})-(\d{1,6})(?:-[a-z0-9-]+)?$/;

/** True when the packaged copy is older than the release of this cache, or does not tell its release. */
export function preferCachedNative(cacheName: string, headers: Headers): boolean {
  const revision = /^(\d{8})(\d{3})$/.exec(headers.get("x-quilba-native-revision") ?? "");
  const name = headers.get("x-quilba-native-shell-name");
  const current = shellName.exec(cacheName);
  const packaged = name === null ? revision : shellName.exec(name);
  if (headers.get("x-quilba-native-shell") !== "2" || !revision || !current || !packaged) return true;
  const [date, serial] = [Number(packaged[1]), Number(packaged[2])];
  return date < Number(current[1]) || (date === Number(current[1]) && serial < Number(current[2]));
}
