/**
 * The position of this device. The user may refuse to share it. What he can do instead differs from screen to screen,
 * so each caller passes its own error texts.
 */

export interface PositionWishes extends PositionOptions {
  /** The error text for a browser without geolocation. */
  missing: string;
  /** The error text when the user refuses, the signal is lost or the time is up. */
  failed: string | ((error: GeolocationPositionError) => string);
}

/**
 * The watches that know where the device is. Devices are silent about somebody who stands still, so while there is one,
 * the last position counts, however old it is.
 */
const informed = new Set<object>();
const ageOf = ({ maximumAge }: PositionOptions) => (informed.size > 0 ? Number.POSITIVE_INFINITY : maximumAge);

const textOf = (failed: PositionWishes["failed"], error: GeolocationPositionError): string =>
  typeof failed === "string" ? failed : failed(error);

/** Asks for the position once. Fails with one of the two error texts. */
export async function currentPosition(
  { missing, failed, ...options }: PositionWishes,
  device: Pick<Geolocation, "getCurrentPosition"> | undefined = navigator.geolocation,
): Promise<GeolocationPosition> {
  if (!device) throw new Error(missing);
  return new Promise((resolve, reject) => {
    const refuse = (error: GeolocationPositionError) => reject(new Error(textOf(failed, error)));
    device.getCurrentPosition(resolve, refuse, { ...options, maximumAge: ageOf(options) });
  });
}

/** Reports each new position until the returned function is called, also after a failure: the signal may return. */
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
  const own = {};
  const watch = device.watchPosition(
    (position) => {
      informed.add(own);
      onPosition(position);
    },
    (error) => {
      informed.delete(own);
      onFailure(textOf(failed, error));
    },
    { ...options, maximumAge: ageOf(options) },
  );
  return () => {
    informed.delete(own);
    device.clearWatch(watch);
  };
}
