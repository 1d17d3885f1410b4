import { join, resolve } from "node:path";
import { resolvesInside } from "../../agents/git/inside.js";
import { entryExists } from "../../lib/file-there.js";
import { isInside } from "../../lib/paths-inside.js";
import { readRegularFile } from "../../store/trust/regular-file.js";
import { readGit } from "./read-git.js";

export interface FileDiffReport {
  file: string;
  patch: string | null;
  truncated: boolean;
  binary: boolean;
  untracked: boolean;
}

const MAX_LINES = 600;

export async function fileDiff({ dir, file }: { dir: string; file: string }): Promise<FileDiffReport> {
  const nothing = { file, patch: null, truncated: false, binary: false, untracked: false };
  const path = resolve(dir, file);
  if (!(await entryExists(dir)) || path === resolve(dir) || !isInside(path, resolve(dir))) return nothing;
  const literal = (...args: string[]) => readGit(dir, ["--literal-pathspecs", ...args, "--", file]);
  if (await literal("ls-files", "--error-unmatch"))
    return { ...nothing, ...shown(await literal("diff", "--no-ext-diff", "--no-textconv", "HEAD")) };
  // Only show files that git would add. The caller can name any folder, and a file there may be a link to a secret.
  const isListed = await literal("ls-files", "--others", "--exclude-standard");
  if (!isListed || !(await resolvesInside(dir, join(dir, file)))) return nothing;
  const text = await readRegularFile(path).then(
    (bytes) => bytes.toString("utf8"),
    () => "",
  );
  return { ...nothing, untracked: true, ...shown(text) };
}

function shown(text: string): Pick<FileDiffReport, "patch" | "truncated" | "binary"> {
  if (text.includes("\0") || /^Binary files /m.test(text))
    return { patch: null, truncated: false, binary: true };
  const lines = text.split("\n");
  return { patch: lines.slice(0, MAX_LINES).join("\n"), truncated: lines.length > MAX_LINES, binary: false };
}
