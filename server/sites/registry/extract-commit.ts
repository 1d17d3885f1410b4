import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { gitApp, gitNew } from "../../agents/git/run-git.js";
import { runProcess } from "../../lib/process/run-process.js";

const LIMIT_MS = 600_000;

/**
 * Without these settings, the repository's attributes could leave files out of the archive, change line endings or
 * replace placeholders.
 */
const AS_THEY_ARE = "* -text -eol -ident -filter -working-tree-encoding -export-ignore -export-subst\n";

/** Extracts a folder of a commit byte for byte, without a checkout. */
export async function extractCommit(
  repo: string,
  commit: string,
  path: string,
  into: string,
  signal?: AbortSignal,
): Promise<void> {
  const tempFolder = await mkdtemp(join(tmpdir(), "plenara-extract-"));
  try {
    const ask = ["rev-parse", "--show-object-format", "--git-path", "objects"];
    const { stdout } = await gitApp(repo, ask, { check: true });
    const [format = "", objects = ""] = stdout.trim().split("\n");
    // Only `info/attributes` overrides the attributes in the commit itself, so create a temporary repository that has
    // this file.
    const bare = join(tempFolder, "bare");
    await gitNew(["init", "--quiet", "--bare", "--template=", `--object-format=${format}`, bare], {
      check: true,
    });
    await mkdir(join(bare, "info"), { recursive: true });
    await writeFile(join(bare, "info", "attributes"), AS_THEY_ARE);
    await mkdir(join(bare, "objects", "info"), { recursive: true });
    await writeFile(join(bare, "objects", "info", "alternates"), `${resolve(repo, objects)}\n`);

    const archive = join(tempFolder, "site.tar");
    const tree = `${commit}:${path === "." ? "" : path}`;
    const args = ["archive", "--format=tar", `--output=${archive}`, tree];
    await gitApp(bare, args, { check: true, timeoutMs: LIMIT_MS, signal });
    await mkdir(into, { recursive: true });
    const unpack = ["--no-same-owner", "--no-same-permissions", "-xf", archive, "-C", into];
    const { code, stderr } = await runProcess("tar", unpack, { timeoutMs: LIMIT_MS, signal });
    if (code !== 0) throw new Error(`The files could not be unpacked: ${stderr.trim()}`);
  } finally {
    await rm(tempFolder, { recursive: true, force: true });
  }
}
