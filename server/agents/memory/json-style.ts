/** Returns how many spaces indent the first key of a JSON file. Defaults to 2. */
export function detectJsonIndent(text: string): number {
  return /^\{\r?\n( +)"/.exec(text)?.[1]?.length ?? 2;
}

/**
 * Returns a function that writes values as JSON in the style of an existing file, so that a rewrite changes no
 * unrelated lines.
 */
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
