const MAX_LENGTH = 80;

export interface TrustValuePreview {
  preview: string;
  /** How many lines there are beside the shown one. */
  extra: number;
  /** Whether the preview leaves something out. */
  showAll: boolean;
}

/** The line of a program that says most about it: the first that is no comment. */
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
