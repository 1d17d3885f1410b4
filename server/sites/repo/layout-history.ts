/*
 * Keeps a summary of the shared repository's layouts, and of the sites its designs refer to, in a
 * folder on this machine. A refresh compares the clone's HEAD with the commit noted at the last
 * rebuild. If they differ, it lets the design skill's scripts describe the designs in a child
 * process, then writes the results and finally the commit. Copying only reads these files and
 * never starts a rebuild, so a caller that needs the current state must await a refresh first.
 */
import { copyFile, mkdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { isObject, parseJson } from "../../../common/json.js";
import { replaceFile } from "../../lib/atomic-write.js";
import { entryExists } from "../../lib/file-there.js";
import { errorMessage, log } from "../../lib/log.js";
import { getDesignRepoDir, getLayoutHistoryDir } from "../../store/paths.js";
import { findDetector, runDetectorScript } from "../publish/detector.js";
import { cloneGit } from "./clone-git.js";
import { isDesignRepoHere } from "./design-repo.js";
import { designPathsOf } from "./repo-designs.js";

const LAYOUTS = "layouts.yml";
const SOURCES = "comp-sources.txt";
/**
 * Holds the id of the commit that the other two files were built from.
 */
const COMMIT = "layouts.commit";
const MODEL = "site-model.mjs";
const SAMENESS = "rules/layout-sameness.mjs";
/**
 * Ten minutes for the whole run, because one process handles all designs.
 */
const LIMIT_MS = 600_000;

/**
 * This script describes the layout of each design. It runs in its own process, because the design skill's scripts read
 * all pages at once and would block the terminals.
 */
const FINGERPRINTS = `
  const { text } = await import("node:stream/consumers");
  const { model, sameness, designs } = JSON.parse(await text(process.stdin));
  const { loadSiteModel } = await import(model);
  const { fingerprintYaml } = await import(sameness);
  const blocks = [];
  for (const { dir, slug, client } of designs) {
    try {
      blocks.push(String(await fingerprintYaml(await loadSiteModel(dir), { slug, client })));
    } catch {
      blocks.push(null);
    }
  }
  process.stdout.write("\\n" + JSON.stringify({ blocks }));
`;

/**
 * `dir` is the design's `output` folder, not the design's own folder. The objects go to the script
 * as JSON, which reads these same field names.
 */
export interface DesignOutput {
  client: string;
  slug: string;
  dir: string;
}

/** Returns all designs in the repository that have an index page. */
export async function listDnaDesignOutputs(repo: string): Promise<DesignOutput[]> {
  const outputs: DesignOutput[] = [];
  for (const path of await designPathsOf(repo)) {
    // For example, `clients/acme/one` gives the client `acme` and the slug `one`.
    const [, client = "", slug = ""] = path.split("/");
    const dir = join(repo, path, "output");
    if (await entryExists(join(dir, "index.html"))) outputs.push({ client, slug, dir });
  }
  return outputs;
}

/** Returns the sites that designs used as references, as their agents noted them. */
export async function collectCompSources(repo: string): Promise<string[]> {
  const sources = new Set<string>();
  for (const { dir } of await listDnaDesignOutputs(repo)) {
    let isListed = false;
    const notes = await readFile(join(dir, "wireframe-notes.md"), "utf8").catch(() => "");
    for (const line of notes.split("\n")) {
      // Each second-level heading opens or closes the section. A `###` heading doesn't match, so
      // tables below it still belong to the section around it.
      if (line.startsWith("## ")) isListed = /^## Reference assets\b/i.test(line);
      else if (isListed && line.trimStart().startsWith("|"))
        for (const [url] of line.matchAll(/https?:\/\/[^\s|)<>]+/gi)) sources.add(url);
    }
  }
  // Sorted, so that the order doesn't depend on which design named a site first.
  return [...sources].sort();
}

/**
 * Looks for the skill's scripts itself if `detector` is null or omitted. Throws if they aren't
 * found or give no usable answer, but a design that they fail on is only counted in `skipped`.
 */
export async function buildLayoutHistory(
  repo: string,
  detector?: string | null,
): Promise<{ yaml: string; designs: number; skipped: number }> {
  const folder = detector ?? (await findDetector(MODEL, SAMENESS));
  if (!folder) throw new Error("the design skill is not installed");
  const outputs = await listDnaDesignOutputs(repo);
  // The script passes these to `import()`, which needs file URLs to accept any absolute path, such
  // as one with a drive letter or a `#`.
  const script = (name: string) => pathToFileURL(join(folder, name)).href;
  const { stdout, stderr } = await runDetectorScript(["--input-type=module", "-e", FINGERPRINTS], {
    timeoutMs: LIMIT_MS,
    input: JSON.stringify({ model: script(MODEL), sameness: script(SAMENESS), designs: outputs }),
  });
  // Only read the last line, because the scripts may have printed something before the answer.
  const answer = parseJson(stdout.slice(stdout.lastIndexOf("\n") + 1));
  if (!isObject(answer) || !Array.isArray(answer.blocks))
    throw new Error(stderr.trim().split("\n", 1)[0] || "the skill's scripts gave no answer");
  // The script puts null where a design failed. Three blocks with one null give `designs: 2` and
  // `skipped: 1`. The blocks are joined without a separator, so each must end with its own line
  // break.
  const blocks = answer.blocks.filter((block) => typeof block === "string");
  return {
    yaml: `entries:\n${blocks.join("")}`,
    designs: blocks.length,
    skipped: answer.blocks.length - blocks.length,
  };
}

/**
 * The rebuild in progress, or null. It keeps two rebuilds in this process from writing the same
 * files at once.
 */
let refreshing: Promise<void> | null = null;

/**
 * Rebuilds the layout history if the shared repository has changed. The design skill reads from it what earlier designs
 * look like. Never throws.
 */
export function refreshLayoutHistory(repo = getDesignRepoDir()): Promise<void> {
  // A call during a rebuild gets the promise of that rebuild, whatever `repo` it passes.
  refreshing ??= refresh(repo)
    .catch((error: unknown) => {
      log("dna-history", `shared layout history not rebuilt: ${errorMessage(error)}`, "error");
    })
    .finally(() => {
      // Also cleared after a failure, so that the next call tries again.
      refreshing = null;
    });
  return refreshing;
}

async function refresh(repo: string): Promise<void> {
  if (!(await isDesignRepoHere())) return;
  const { code, stdout } = await cloneGit(repo, ["rev-parse", "--verify", "HEAD"], { check: false });
  if (code !== 0) return;
  const head = stdout.trim();
  const folder = getLayoutHistoryDir();
  const known = await readFile(join(folder, COMMIT), "utf8").catch(() => "");
  // The commit alone isn't enough: if the layouts file was deleted, it must be rebuilt even though
  // HEAD is the same.
  if (known.trim() === head && (await entryExists(join(folder, LAYOUTS)))) return;

  // Runs before anything is written, so a failure here leaves the previous history in place.
  const { yaml, designs, skipped } = await buildLayoutHistory(repo);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await replaceFile(join(folder, LAYOUTS), yaml, { flush: false });
  const sources = await collectCompSources(repo);
  await replaceFile(join(folder, SOURCES), sources.map((url) => `${url}\n`).join(""), { flush: false });
  // Must come last. If an earlier step fails, the old commit stays noted and the next refresh
  // rebuilds instead of taking half-written results for current.
  await replaceFile(join(folder, COMMIT), `${head}\n`, { flush: false });
  const unreadable = skipped > 0 ? `, ${skipped} unreadable` : "";
  log(
    "dna-history",
    `shared layout history: ${designs} designs and ${sources.length} comp sources from ${head.slice(0, 7)}${unreadable}`,
  );
}

/** Copies the layout history into a copy of the design skill. Returns false if there is none, or if that fails. */
export async function copyLayoutHistory(skillFolder: string): Promise<boolean> {
  const [from, to] = [getLayoutHistoryDir(), join(skillFolder, "history")];
  try {
    if (!(await entryExists(join(from, LAYOUTS)))) return false;
    await mkdir(to, { recursive: true });
    await copyFile(join(from, LAYOUTS), join(to, LAYOUTS));
    // The layouts are useful without the sources, so a missing sources file doesn't make the copy
    // fail.
    await copyFile(join(from, SOURCES), join(to, SOURCES)).catch(() => undefined);
    return true;
  } catch {
    return false;
  }
}
