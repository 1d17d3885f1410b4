/** Reads a row of a colour table: one "#rrggbb" for each key, in the order of the keys. */
export function colorsByKey<Key extends string>(
  keys: readonly Key[],
  colorList: string,
): Record<Key, string> {
  const colors = colorList.split(" ");
  const entries = keys.map((key, index) => [key, colors[index] ?? "#000000"]);
  return Object.fromEntries(entries);
}
