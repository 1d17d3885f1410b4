/*
 * Runs the current draft of a chip as a test, on a request that the user supplies. The draft and
 * its dependency are read first, then a run card is started, and its `prepare` callback fills the
 * run folder and returns the prompt. The card's input ties the run to the item and to the content
 * of the package.
 */
import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { chipGuidance } from "../../../../common/cowork/chip-instructions.js";
import { type ChipPackage, SKILL_FILE } from "../../../../common/cowork/chip-package.js";
import { writeWorkspaceFile } from "../../../agents/session/workspace-files.js";
import { ensureDir } from "../../../store/json-file.js";
import type { CoworkContext } from "../../context.js";
import { startChipRunCard } from "../../items/chip-run-card.js";
import { packageHash } from "../package/package-content.js";
import { isStrictlyInside } from "../registry/capability.js";
import type { CapabilityClient } from "../registry/capability-client.js";
import { chipRunInstructions } from "../run/instructions.js";
import { materializeChipSkills, writeBrandFolder } from "../run/run-folder.js";
import type { Dependency } from "./check-package.js";
import { dependencyOf, openDraft } from "./open-draft.js";

/** Starts an agent that runs the draft of a chip on a sample request. */
export async function testDraftChip(
  ctx: CoworkContext,
  { itemId, request }: { itemId: string; request: string },
): Promise<{ itemId: string }> {
  const draft = await openDraft(ctx, itemId);
  const dependency = await dependencyOf(draft);
  const { pkg, client } = draft;
  // `listTestRuns` finds the run by `testOf` and compares `packageHash` with the hash of the
  // package at that time. Once the draft is edited, the hashes differ and the run no longer counts
  // as current.
  const test = await startChipRunCard(ctx, {
    title: `Test: ${pkg.label}`,
    tools: pkg.tools,
    chipId: pkg.id,
    itemInput: { testOf: itemId, chipId: pkg.id, prompt: request, packageHash: packageHash(pkg) },
    prepare: (runDir) => installDraftForTest(client, pkg, dependency, runDir, request),
  });
  return { itemId: test.itemId };
}

/** Fills the run folder of a test and returns the card's prompt. */
export async function installDraftForTest(
  client: Pick<CapabilityClient, "versionFiles">,
  pkg: ChipPackage,
  dependency: Dependency | null,
  runDir: string,
  request: string,
): Promise<string> {
  const dir = join(runDir, "skills", pkg.id);
  // All paths are checked before the first write, so a package with one bad path, such as `../x`,
  // leaves nothing behind in the run folder.
  const outside = pkg.files.find(({ path }) => !isStrictlyInside(dir, path));
  if (outside) throw new Error(`unsafe path in the chip package: ${outside.path}`);
  // The dependency is passed on with an empty `dependsOn`, so its own dependencies aren't
  // followed.
  const others = dependency
    ? await materializeChipSkills(client, { ...dependency, dependsOn: [] }, runDir)
    : [];
  // Only a SKILL.md at the top counts; one at `notes/SKILL.md` doesn't match.
  const hasSkillMd = pkg.files.some(({ path }) => path === SKILL_FILE);
  await ensureDir(runDir);
  for (const { path, content } of pkg.files) {
    await mkdir(dirname(join(dir, path)), { recursive: true });
    await writeWorkspaceFile(join(dir, path), content);
  }
  return chipRunInstructions({
    label: pkg.label,
    // Use the same guidance that the chip will have once it is published.
    guidance: chipGuidance({ ...pkg, hasSkill: hasSkillMd, dependsOn: dependency && [dependency] }),
    request,
    skills: [{ id: pkg.id, version: 0, dir, hasSkillMd }, ...others],
    brandDir: await writeBrandFolder(runDir),
  });
}
