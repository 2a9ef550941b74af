/**
 * Where a page would say in words that it has no network. It doesn't: the mark on its root shows that, and each screen
 * tells what the lack of it means there.
 */
export const offlineBannerText = (): string => "";

export const createOfflineBanner = () => ({
  update(): void {},
  dispose(): void {},
});
