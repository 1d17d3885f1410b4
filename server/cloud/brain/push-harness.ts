import { mkdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { entryExists } from "../../lib/file-there.js";
import { errorMessage } from "../../lib/log.js";
import { getBundledSkillsDir, getHarnessPushedVersionPath, getPkgVersion } from "../../store/paths.js";
import { toText, upload } from "./brain-files.js";
import type { SyncJob } from "./sync-job.js";

const HARNESS_BRAIN_PREFIX = "harness/";
const HARNESS_BRAIN_PATHS = [
  "skills/dna/SKILL.md",
  "skills/dna/ARCHITECTURE.md",
  "skills/dna/README.md",
  "skills/dna/data/anti-patterns.yml",
  "skills/dna/data/coherence-rules.yml",
  "skills/dna/data/content-templates.yml",
  "skills/dna/data/animation-craft.yml",
];

/** Sends the cloud the design files that come with the app, once for each version of the app. */
export async function pushHarness({ slug, cloud, signal, result }: SyncJob): Promise<void> {
  const stamp = getHarnessPushedVersionPath(slug);
  const version = getPkgVersion();
  if ((await readFile(stamp, "utf8").catch(() => "")).trim() === version) return;
  const root = dirname(getBundledSkillsDir());
  const paths = await harnessBrainFiles(root);
  const areSent = await Promise.all(
    paths.map(async (path) => {
      const key = HARNESS_BRAIN_PREFIX + path;
      try {
        await upload(slug, key, toText(await readFile(join(root, path))), cloud, signal);
        result.pushed.push(key);
        return true;
      } catch (error) {
        result.errors.push(`${key}: ${errorMessage(error)}`);
        return false;
      }
    }),
  );
  if (areSent.length === 0 || areSent.includes(false)) return;
  await mkdir(dirname(stamp), { recursive: true })
    .then(() => writeFile(stamp, version))
    .catch(() => undefined);
}

async function harnessBrainFiles(root: string): Promise<string[]> {
  const areThere = await Promise.all(HARNESS_BRAIN_PATHS.map((path) => entryExists(join(root, path))));
  return HARNESS_BRAIN_PATHS.filter((_, index) => areThere[index]);
}
