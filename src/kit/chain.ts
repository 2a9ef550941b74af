import { unheard } from "./faults";

export type Chain = <Result>(work: () => Promise<Result>) => Promise<Result>;

/** Runs operations one after another. A failure reaches only the caller of that operation. */
export function createChain(): Chain {
  let last: Promise<unknown> = Promise.resolve();
  return (work) => {
    const result = last.then(work);
    last = result.catch(unheard);
    return result;
  };
}
