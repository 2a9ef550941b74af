/**
 * The text of a banner for pages without a network. It is empty: the class on the root shows the state, and each screen
 * tells what doesn't work there.
 */
export const offlineBannerText = (): string => "";

export const createOfflineBanner = () => ({
  update(): void {},
  dispose(): void {},
});
