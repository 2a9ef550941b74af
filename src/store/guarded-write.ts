const mostTries = 20;

/**
 * Repeats a write with fresh guards while others are faster, as long as it answers null. All large files share a
 * record, so whoever stores several at once may lose many times in a row. `write` fails when there is no use in going
 * on.
 */
export async function insistGuarded<Result>(write: () => Promise<Result | null>): Promise<Result | null> {
  for (let tries = 0; tries < mostTries; tries += 1) {
    const result = await write();
    if (result !== null) return result;
  }
  return null;
}
