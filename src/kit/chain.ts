import { unheard } from "./faults";
export type Chain = <Result>(work: () => Promise<Result>) => Promise<Result>;

/** Runs operations one after another. One that fails tells its own caller and holds up nobody else. */
export function createChain(): Chain {
  let last: Promise<unknown> = Promise.resolve();
  return (work) => {
    const result = last.then(work);
    last = result.catch(unheard);
    return result;
  };
}
