import { cp, mkdtemp, readdir, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ChipFile, DocumentFamily } from "../../../../common/cowork/chip-package.js";
import { PROPOSAL_SKILL, PROPOSALS_CATALOG } from "../../../../common/cowork/proposals.js";
import { ownValue } from "../../../../common/json.js";
import { getBundledSkillsDir, getCoworkerSkillsDir, getVendoredSkillsDir } from "../../../store/paths.js";
import { MARKETING_PLAN } from "../skills/run-options.js";
import { readSkillFolder, skillNames, skillsIn } from "../skills/skill-folder.js";

/** A chip as it is first published to the registry. */
export interface CapabilitySeed {
  record: {
    id: string;
    family: DocumentFamily;
    groupId: string | null;
    label: string;
    /** The skill that does the work: the chip's own, or one that the whole family uses. */
    skillRef: string;
    sortOrder: number;
    orgId: null;
    briefGuidance: null;
    sourceRepo: string | null;
    description: string | null;
  };
  files: ChipFile[];
}

/** The chips of a family, and the folder where their skills are installed. */
export interface SeedCatalog {
  family: DocumentFamily;
  folder: string;
  /** The public repository that the skills come from. Null for our own skills. */
  sourceRepo: string | null;
  entries: readonly { id: string; label: string; groupId: string }[];
  sharedSkill: string | null;
}

const DOCUMENT_SKILLS: Readonly<Record<string, string>> = {
  "marketing-plan": "Build a full AARRR marketing plan tailored to stage, budget, and team.",
  proposal: "A client-facing proposal: problem, solution, scope, timeline, and investment.",
  sow: "An SOW: deliverable descriptions, assumptions, acceptance criteria, and terms.",
  estimate: "A phased estimate with effort, cost, milestones, and a timeline.",
  scope: "A scope document: requirement summaries, acceptance criteria, and explicit exclusions.",
  "tech-spec": "A technical specification: architecture, data model, and API contracts.",
  integrations: "An integrations spec: endpoints, auth, data flow, and error handling per service.",
  sitemap: "A sitemap: URL structure, page inventory, auth needs, and navigation hierarchy.",
  "user-flows": "User flows with decision points, error paths, and recovery.",
  journeys: "Persona-driven journeys with emotional context, edge cases, and performance expectations.",
  walkthrough: "A feature-by-feature narrative from the user's perspective, with technical notes.",
};

export class EmptySkillsDirError extends Error {
  override name = "EmptySkillsDirError";

  constructor(folder: string) {
    super(`No installed skills found under ${folder}. Refusing to capture nothing.`);
  }
}

/** A catalog whose skills may be in a temporary folder. `dispose` removes that folder. */
export interface StagedCatalog {
  catalog: SeedCatalog;
  dispose(): Promise<void>;
}

/**
 * Returns the catalog of proposals. Their skills aren't installed until an agent first writes a text. Until then, this
 * uses the skill that ships with the app.
 */
export async function stageProposals(): Promise<StagedCatalog> {
  const installed = getCoworkerSkillsDir();
  const { folder, dispose } = (await skillNames(installed)).includes(PROPOSAL_SKILL)
    ? { folder: installed, dispose: async () => {} }
    : await stageSkill(getBundledSkillsDir(), PROPOSAL_SKILL);
  const entries = PROPOSALS_CATALOG.flatMap(({ id: groupId, deliverables }) =>
    deliverables.map(({ id, label }) => ({ id, label, groupId })),
  );
  const catalog = {
    family: "proposals",
    folder,
    sourceRepo: null,
    entries,
    sharedSkill: PROPOSAL_SKILL,
  } as const;
  return { catalog, dispose };
}

export async function stageVendoredMarketingPlan(): Promise<StagedCatalog> {
  const { folder, dispose } = await stageSkill(getVendoredSkillsDir(), MARKETING_PLAN);
  const entries = [{ id: MARKETING_PLAN, label: "Marketing plan", groupId: "strategy" }];
  return { catalog: { family: "marketing", folder, sourceRepo: null, entries, sharedSkill: null }, dispose };
}

/** Copies a skill that ships with the app into a temporary folder with the layout of installed skills. */
async function stageSkill(from: string, name: string): Promise<{ folder: string; dispose(): Promise<void> }> {
  const folder = await mkdtemp(join(tmpdir(), "voxbury-seed-"));
  const dispose = () => rm(folder, { recursive: true, force: true });
  try {
    await cp(join(from, name), join(skillsIn(folder), name), { recursive: true });
  } catch (error) {
    await dispose();
    throw error;
  }
  return { folder, dispose };
}

/** Reads the skills of a family. `missing` lists those that are in the catalog but not on this machine. */
export async function collectSeedSkills(
  catalog: SeedCatalog,
): Promise<{ captured: CapabilitySeed[]; missing: string[] }> {
  const { family, sourceRepo, entries, sharedSkill } = catalog;
  const skills = skillsIn(catalog.folder);
  const folders = await readdir(skills, { withFileTypes: true }).catch(() => []);
  const installed = new Set(folders.filter((entry) => entry.isDirectory()).map(({ name }) => name));
  if (installed.size === 0) throw new EmptySkillsDirError(skills);

  const seed = (
    row: { id: string; label: string; groupId: string | null },
    sortOrder: number,
    files: ChipFile[],
  ): CapabilitySeed => ({
    record: {
      ...row,
      family,
      skillRef: sharedSkill ?? row.id,
      sortOrder,
      orgId: null,
      briefGuidance: null,
      sourceRepo,
      description: ownValue(DOCUMENT_SKILLS, row.id) ?? null,
    },
    files,
  });
  const withFiles = sharedSkill
    ? [{ row: { id: sharedSkill, label: sharedSkill, groupId: null }, sortOrder: entries.length }]
    : entries.map((row, sortOrder) => ({ row, sortOrder }));
  const captured = sharedSkill ? entries.map((row, sortOrder) => seed(row, sortOrder, [])) : [];
  const missing: string[] = [];
  for (const { row, sortOrder } of withFiles) {
    const files = installed.has(row.id) ? (await readSkillFolder(join(skills, row.id))).files : [];
    if (files.length > 0) captured.push(seed(row, sortOrder, files));
    else missing.push(row.id);
  }
  return { captured, missing };
}
