import { readFile, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { digestOf } from "../../lib/digest.js";
import { errorCode } from "../../lib/file-error.js";
import { readJsonFile, writeJsonFile } from "../../store/json-file.js";
import { getSyncWrittenDir } from "../../store/paths.js";
import { realPathOf } from "../git/refs.js";
import { gitRead } from "../git/run-git.js";
import { syncOf } from "./synced-workspace.js";

/** The project's instructions for agents. If there are none, Plenara writes a draft. */
export const INSTRUCTIONS_FILE = "CLAUDE.md";

/** The checksum of the draft as Plenara wrote it. */
interface Draft {
  sha256: string;
}

const draftPath = (folder: string) => join(getSyncWrittenDir(folder), ".draft.json");

/**
 * Records a draft of the instructions. Since nobody asked for the draft, it doesn't count as work until a user or an
 * agent changes it.
 */
export async function noteDraft(folder: string, text: string): Promise<void> {
  await writeJsonFile(draftPath(await realPathOf(folder)), { sha256: digestOf(text) } satisfies Draft);
}

/**
 * Runs a change of a checkout, such as a merge, without the CLAUDE.md files that prevent it. Only removes drafts and
 * files that the team's memory brought, and restores them afterwards, unless the change created other files in their
 * place. Returns null without running the change if there are none to remove.
 */
export async function withoutDrafts<T>(
  checkout: string,
  inTheWay: readonly string[],
  change: () => Promise<T>,
): Promise<T | null> {
  const named = inTheWay.filter((file) => basename(file) === INSTRUCTIONS_FILE);
  const texts = new Map<string, Buffer>();
  const sync = await syncOf(checkout);
  for (const file of named) {
    const path = join(checkout, file);
    const draft = await readJsonFile<Draft>(draftPath(dirname(path)));
    const text = await readFile(path).catch(() => null);
    const isDraft = text !== null && draft?.sha256 === digestOf(text);
    if (text && (isDraft || ((await sync.has(file)) && !(await isTracked(checkout, file)))))
      texts.set(path, text);
  }
  if (texts.size === 0) return null;
  try {
    for (const path of texts.keys()) await rm(path);
    return await change();
  } finally {
    for (const [path, text] of texts) {
      await writeFile(path, text, { flag: "wx" }).catch((error: unknown) => {
        if (errorCode(error) !== "EEXIST") throw error;
      });
    }
  }
}

async function isTracked(checkout: string, file: string): Promise<boolean> {
  const { code, stdout } = await gitRead(checkout, ["--literal-pathspecs", "ls-files", "--", file]);
  return code !== 0 || stdout !== "";
}
