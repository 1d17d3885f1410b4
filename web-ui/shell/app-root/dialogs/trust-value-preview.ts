const MAX_LENGTH = 80;

export interface TrustValuePreview {
  preview: string;
  /** The number of lines besides the previewed one. */
  extra: number;
  /** Whether to offer the whole value, because the preview leaves out a part of it. */
  showAll: boolean;
}

/** Previews a script by its most informative line, which is the first that isn't a comment. */
export function trustValuePreview(value: string): TrustValuePreview {
  const lines = value.split(/\r?\n/).filter((line) => line.trim() !== "");
  const line = lines.find((other) => !other.trimStart().startsWith("#")) ?? lines[0] ?? value;
  const extra = Math.max(0, lines.length - 1);
  return {
    preview: line.length > MAX_LENGTH ? `${line.slice(0, MAX_LENGTH)}…` : line,
    extra,
    showAll: extra > 0 || value.length > MAX_LENGTH,
  };
}
