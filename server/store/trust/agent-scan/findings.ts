import { basename, relative } from "node:path";
import { isObject, type JsonObject, parseJson } from "../../../../common/json.js";
import { digestOf } from "../../../lib/digest.js";
import { errorCode } from "../../../lib/file-error.js";
import { errorMessage } from "../../../lib/log.js";
import { isInside } from "../../../lib/paths-inside.js";
import { trustEntry } from "../entry.js";
import { readRegularFile } from "../regular-file.js";
import type { FolderTrustEntry, FolderTrustGroup } from "../types.js";
import { type WatchedFile, watchContent } from "../watched-file.js";

/** What the scan of the agent's settings found in one file or folder. */
export interface AgentFindings {
  entries: FolderTrustEntry[];
  watched: WatchedFile[];
}

export function joinFindings(parts: readonly AgentFindings[]): AgentFindings {
  return {
    entries: parts.flatMap((part) => part.entries),
    watched: parts.flatMap((part) => part.watched),
  };
}

/** Returns a path relative to the checkout, so that a finding is the same in each checkout. */
export function shownPath(path: string, base: string): string {
  if (path === base) return basename(base);
  return isInside(path, base) ? relative(base, path) : path;
}

/** Whether an error means that nothing exists at a path. Also true if a file is where a folder would have to be. */
export function isAbsent(error: unknown): boolean {
  return errorCode(error) === "ENOENT" || errorCode(error) === "ENOTDIR";
}

export function unreadable(
  path: string,
  base: string,
  value: string,
  group: FolderTrustGroup = "claude-settings",
  identity = digestOf(value),
): FolderTrustEntry {
  const when = `${group === "cursor-settings" ? "Cursor" : "Claude"} may still load it`;
  return trustEntry({ group, key: "(unreadable)", value, source: shownPath(path, base), when, identity });
}

/** Reads a watched file and passes its bytes to `judge`. A missing file is no finding, but an unreadable one is. */
export async function readWatched(
  path: string,
  base: string,
  judge: (bytes: Buffer) => FolderTrustEntry[],
  group?: FolderTrustGroup,
): Promise<AgentFindings> {
  const watched = [await watchContent(path)];
  let bytes: Buffer;
  try {
    bytes = await readRegularFile(path);
  } catch (error) {
    const entries = isAbsent(error) ? [] : [unreadable(path, base, errorMessage(error), group)];
    return { entries, watched };
  }
  return { entries: judge(bytes), watched };
}

const SHOWN_CHARACTERS = 300;

/** Like `readWatched`, for a file that must contain a JSON object. */
export function readWatchedJson(
  path: string,
  base: string,
  group: FolderTrustGroup,
  judge: (settings: JsonObject) => FolderTrustEntry[],
): Promise<AgentFindings> {
  return readWatched(
    path,
    base,
    (bytes) => {
      const text = bytes.toString("utf8").replace(/^\uFEFF/, "");
      const settings = parseJson(text);
      if (isObject(settings)) return judge(settings);
      return [unreadable(path, base, text.slice(0, SHOWN_CHARACTERS), group, digestOf(bytes))];
    },
    group,
  );
}
