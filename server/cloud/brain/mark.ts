/**
 * How the last sync left a file, as the list of etags stores it:
 * - Only an etag: the base is the cloud's text with that etag.
 * - "seen": the same, but the workspace has this content in its own form, identified by its hash.
 * - "left-alone": the cloud's text with that etag differs from the workspace's, and git brings the changes.
 * - "sending": an upload has started. The next sync finds out whether it arrived.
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

/** Checks whether the base is the cloud's text with this etag. */
export function isTextOf(mark: Mark | null, etag: string): boolean {
  return (mark?.state === "settled" || mark?.state === "seen") && mark.etag === etag;
}
