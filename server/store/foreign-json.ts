import { realpath, stat } from "node:fs/promises";
import { isObject, type JsonObject } from "../../common/json.js";
import { replaceFile, signatureOf } from "../lib/atomic-write.js";
import { KeyedQueue } from "../lib/keyed-queue.js";
import { readStateFile, UnreadableFileError } from "./json-file.js";

const queue = new KeyedQueue();

/** The mode of a new file. An existing file keeps its own. */
const NEW_FILE_MODE = 0o644;

/**
 * Changes a JSON file that the agent and its user write as well. A link stays a link, the mode stays, and nothing that
 * others write in the meantime is lost. If the file can't be parsed, throws and leaves it alone.
 *
 * `change` gets null if there is no file. It returns the whole new text, or null to change nothing. Set a mode for
 * files with secrets.
 */
export function changeForeignJson(
  path: string,
  change: (current: JsonObject | null) => string | null,
  options: { mode?: number } = {},
): Promise<void> {
  return queue.run(path, async () => {
    const target = await realpath(path).catch(() => path);
    for (;;) {
      const { value, signature } = await readStateFile<object>(target);
      if (value !== null && !isObject(value)) throw new UnreadableFileError(path);
      const text = change(value);
      if (text === null) return;
      const known = signature === null ? NEW_FILE_MODE : (await stat(target)).mode & 0o777;
      const mode = options.mode ?? known;
      const isUnchanged = async () => (await signatureOf(target)) === signature;
      if (await replaceFile(target, text, { mode, mayRename: isUnchanged })) return;
    }
  });
}
