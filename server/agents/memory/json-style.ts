/** How many blanks indent the first key of a JSON file. */
export function detectJsonIndent(text: string): number {
  return /^\{\r?\n( +)"/.exec(text)?.[1]?.length ?? 2;
}

/** The value as JSON in the manner of the file, so that a rewrite changes no line without need. */
export function serializeLikeFile(fileText: string, value: unknown): string {
  const json = JSON.stringify(value, null, detectJsonIndent(fileText));
  if (/[^\u0000-\u007f]/.test(fileText)) return json;
  return json.replace(
    /[^\u0000-\u007f]/g,
    (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, "0")}`,
  );
}
