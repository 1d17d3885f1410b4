/**
 * How a workspace last settled a file with the cloud, as its line in the list of etags says.
 * - The plain etag: the base is the cloud's text of that etag.
 * - "seen": so too, and the workspace has the same in a form of its own, known by its hash.
 * - "left-alone": the cloud's text of that etag differs, and git carries the file.
 * - "sending": an upload began. Only the next look tells whether it arrived.
 */
export type Mark =
  | { state: "settled"; etag: string }
  | { state: "seen" | "left-alone"; etag: string; headBlob: string; localHash: string }
  | { state: "sending"; localHash: string };

const NO_BLOB = "-";

export function readMark(line: string): Mark {
  const [, state, etag = "", blob = "", localHash = ""] =
    /^(seen|left-alone) (.+) (\S+) ([0-9a-f]{64})$/s.exec(line) ?? [];
  if (state === "seen" || state === "left-alone") {
    return { state, etag, headBlob: blob === NO_BLOB ? "" : blob, localHash };
  }
  const [, sent] = /^sending ([0-9a-f]{64})$/.exec(line) ?? [];
  return sent ? { state: "sending", localHash: sent } : { state: "settled", etag: line };
}

export function writeMark(mark: Mark): string {
  if (mark.state === "settled") return mark.etag;
  if (mark.state === "sending") return `sending ${mark.localHash}`;
  return `${mark.state} ${mark.etag} ${mark.headBlob || NO_BLOB} ${mark.localHash}`;
}

/** Whether the base beside a mark is the cloud's text of an etag. */
export function isTextOf(mark: Mark | null, etag: string): boolean {
  return (mark?.state === "settled" || mark?.state === "seen") && mark.etag === etag;
}
