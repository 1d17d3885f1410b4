/** How many blanks indent the first key of a JSON file. */
export function detectJsonIndent(text: string): number {
  return /^\{\r?\n( +)"/.exec(text)?.[1]?.length ?? 2;
}

/** Writes values as JSON in the manner of a file, so that a rewrite changes no line without need. */
export function serializerLikeFile(fileText: string): (value: unknown) => string {
  const indent = detectJsonIndent(fileText);
  const write = (value: unknown) => JSON.stringify(value, null, indent);
  if (/[^\u0000-\u007f]/.test(fileText)) return write;
  return (value) =>
    write(value).replace(
      /[^\u0000-\u007f]/g,
      (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, "0")}`,
    );
}
