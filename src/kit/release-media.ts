/** Lets a player go: its decoder and its download end, not only the sound. */
export function releaseMedia(player: HTMLMediaElement): void {
  player.pause();
  player.removeAttribute("src");
  player.load();
}
