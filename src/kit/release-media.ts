/** Stops a player and frees its decoder and its download, which `pause` would keep. */
export function releaseMedia(player: HTMLMediaElement): void {
  player.pause();
  player.removeAttribute("src");
  player.load();
}
