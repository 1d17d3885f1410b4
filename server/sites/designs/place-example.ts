import { createReadStream } from "node:fs";
import { readdir, readFile, rename, rm } from "node:fs/promises";
import { basename, extname, join } from "node:path";
import type { DesignServices } from "../../agents/context.js";
import { workspaceFolder, writeWorkspaceFile } from "../../agents/session/workspace-files.js";
import { docxText } from "../../lib/documents/document-text.js";
import { entryExists } from "../../lib/file-there.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { extractArchiveSafely } from "./extract-archive.js";

const AS_THEY_ARE = new Set([".png", ".jpg", ".jpeg", ".webp", ".gif", ".svg", ".pdf", ".docx"]);
const FIXED_NAMES: ReadonlyMap<string, string> = new Map([
  [".html", "index.html"],
  [".htm", "index.html"],
  [".yml", "discovery-brief.yml"],
  [".yaml", "discovery-brief.yml"],
]);

/** Puts an example for a design into its worktree, where the design skill looks for it. */
export const placeExampleInWorktree: DesignServices["placeDesignExample"] = async (worktree, file) => {
  const ending = extname(file).toLowerCase();
  const name = FIXED_NAMES.get(ending) ?? (AS_THEY_ARE.has(ending) ? basename(file) : null);
  if (!name && ending !== ".zip")
    return { ok: false, reason: "this file type is not a supported design example" };
  try {
    const example = await workspaceFolder(worktree, "example");
    if (!name) {
      const unpacked = await extractArchiveSafely(file, example);
      if (unpacked.ok) {
        await unpackDocuments(example);
        return { ok: true };
      }
      logWarning("dna-example", `example zip refused: ${unpacked.reason}`);
      return unpacked;
    }
    await writeWorkspaceFile(join(example, name), createReadStream(file));
    if (ending === ".docx") await unpackDocxExample(file, example, textNameOf(file), "media");
    return { ok: true };
  } catch (error) {
    const reason = errorMessage(error);
    logWarning("dna-example", `could not place example: ${reason}`);
    return { ok: false, reason: `the file could not be placed (${reason})` };
  }
};

const MAX_DOCUMENTS = 20;

/**
 * Extracts the text and pictures of the Word documents in an unpacked archive, up to `MAX_DOCUMENTS`. Skips documents
 * that can't be read.
 */
async function unpackDocuments(example: string): Promise<void> {
  const entries = await readdir(example, { recursive: true, withFileTypes: true });
  // Skip the hidden files that Word and macOS leave with the same extension.
  const documents = entries.filter((entry) => entry.isFile() && /^[^.~].*\.docx$/i.test(entry.name));
  for (const { parentPath, name } of documents.slice(0, MAX_DOCUMENTS)) {
    // If the client has also sent a text file with this name, use another name instead of replacing it.
    const isTaken = await entryExists(join(parentPath, textNameOf(name)));
    const textName = isTaken ? `${name}.txt` : textNameOf(name);
    await unpackDocxExample(join(parentPath, name), parentPath, textName, `${name} media`).catch(
      (error: unknown) => {
        logWarning("dna-example", `${name} has no text beside it: ${errorMessage(error)}`);
      },
    );
  }
}

const textNameOf = (document: string) => `${basename(document, extname(document))}.txt`;

/** Puts the text and pictures of a Word document next to it, because agents can't open the document itself. */
async function unpackDocxExample(
  document: string,
  example: string,
  textName: string,
  pictureFolder: string,
): Promise<void> {
  const unpacked = join(example, ".docx-unpack");
  try {
    const { ok, ...refused } = await extractArchiveSafely(document, unpacked);
    if (!ok) {
      logWarning("dna-example", `docx not unpacked: ${"reason" in refused ? refused.reason : ""}`);
      return;
    }
    if (await entryExists(join(unpacked, "word", "document.xml"))) {
      const text = await docxText(await readFile(document));
      await writeWorkspaceFile(join(example, textName), text);
    }
    const media = join(unpacked, "word", "media");
    const pictures = await readdir(media, { withFileTypes: true }).catch(() => []);
    if (pictures.length === 0) return;
    const folder = await workspaceFolder(example, pictureFolder);
    for (const { name } of pictures.filter((entry) => entry.isFile()))
      await rename(join(media, name), join(folder, name));
  } finally {
    await rm(unpacked, { recursive: true, force: true });
  }
}
