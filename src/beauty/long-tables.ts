const firstRows = 60;
const moreRows = 300;

/**
 * A salon has thousands of clients: the first rows of a long table are seen at once, the others come while nobody waits.
 * Takes them out of parts that aren't in the page yet, and gives what brings them.
 */
export function holdRows(parts: readonly Element[]): () => void {
  const held = parts.flatMap((part) =>
    [...part.querySelectorAll("tbody")]
      .filter((body) => body.rows.length > 2 * firstRows)
      .map((body) => {
        const rows = [...body.rows].slice(firstRows);
        const rest = document.createDocumentFragment();
        rest.append(...rows);
        return { body, rows };
      }),
  );

  function drawMore(): void {
    for (const { body, rows } of held) if (body.isConnected) body.append(...rows.splice(0, moreRows));
    if (held.some(({ body, rows }) => body.isConnected && rows.length > 0)) later();
  }
  // a frame in between shows what is there, and hears what is pressed
  const later = () => requestAnimationFrame(() => setTimeout(drawMore, 50));
  return () => {
    if (held.length > 0) later();
  };
}
