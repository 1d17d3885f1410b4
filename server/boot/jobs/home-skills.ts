import { existsSync } from "node:fs";
import { lstat, mkdir, readdir, readlink, rm, writeFile } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { copyDirRecursive } from "../../agents/worktrees/copy-files.js";
import { harnessHome } from "../../api/machine/harness/index.js";
import { claudeConfigDir } from "../../lib/claude-config-dir.js";
import { isInside } from "../../lib/paths-inside.js";
import { isPackagedBuild } from "../../lib/program.js";
import { getBundledSkillsDir } from "../../store/paths.js";

/** This file marks a skill that the program installed for the user's agent and may replace. */
const MARKER = ".plenara-managed";

/**
 * Installs the packaged app's skills for the user's agent, and returns those that replaced a broken symlink. Doesn't
 * change the user's own skills. Never throws.
 */
export async function copyBundledSkillsToHome(
  bundled = isPackagedBuild() ? getBundledSkillsDir() : null,
): Promise<{ replacedDangling: string[] }> {
  const replacedDangling: string[] = [];
  const names = bundled ? await readdir(bundled).catch(() => []) : [];
  for (const name of names) {
    const source = join(bundled ?? "", name);
    if (!existsSync(join(source, "SKILL.md"))) continue;
    const target = join(claudeConfigDir(), "skills", name);
    try {
      if (await isDanglingHarnessLink(target)) {
        await rm(target);
        replacedDangling.push(name);
      } else if (await lstat(target).catch(() => null)) {
        if (!existsSync(join(target, MARKER))) continue;
        await rm(target, { recursive: true });
      }
      // Write the marker first. Without it, a partial copy would count as the user's own skill.
      await mkdir(target, { recursive: true });
      await writeFile(join(target, MARKER), "Plenara-managed\n");
      await copyDirRecursive(source, target);
    } catch {
      // Continue with the next skill, because the agent can work without this one.
    }
  }
  return { replacedDangling };
}

async function isDanglingHarnessLink(path: string): Promise<boolean> {
  const link = await readlink(path).catch(() => null);
  return link !== null && !existsSync(path) && isInside(resolve(dirname(path), link), harnessHome());
}
