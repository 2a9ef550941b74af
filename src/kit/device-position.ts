/**
 * Where this device is. The browser may ask its user first, and may refuse. What somebody can do instead differs from
 * screen to screen, so each gives its own sentences.
 */

export interface PositionWishes extends PositionOptions {
  /** For a device that can't be located at all. */
  missing: string;
  /** For a refusal, a lost signal and a wait that was too long. */
  failed: string | ((error: GeolocationPositionError) => string);
}

const sentence = (failed: PositionWishes["failed"], error: GeolocationPositionError): string =>
  typeof failed === "string" ? failed : failed(error);

/** Fails with one of the two sentences. */
export async function currentPosition(
  { missing, failed, ...options }: PositionWishes,
  device: Pick<Geolocation, "getCurrentPosition"> | undefined = navigator.geolocation,
): Promise<GeolocationPosition> {
  if (!device) throw new Error(missing);
  return new Promise((resolve, reject) => {
    device.getCurrentPosition(resolve, (error) => reject(new Error(sentence(failed, error))), options);
  });
}

/** Gives each new position until the returned function is called. A failure ends nothing: the signal may come back. */
export function followPosition(
  { missing, failed, ...options }: PositionWishes,
  onPosition: PositionCallback,
  onFailure: (text: string) => void,
  device: Pick<Geolocation, "watchPosition" | "clearWatch"> | undefined = navigator.geolocation,
): () => void {
  if (!device) {
    onFailure(missing);
    return () => undefined;
  }
  const watch = device.watchPosition(onPosition, (error) => onFailure(sentence(failed, error)), options);
  return () => device.clearWatch(watch);
}
