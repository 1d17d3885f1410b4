import type { AppConfig } from "../../../../common/records/config.js";
import type { SkillRunOptions } from "../../../agents/context.js";
import { errorMessage, logWarning } from "../../../lib/log.js";
import {
  getBundledSkillsDir,
  getCoworkerSkillsDir,
  getMarketingPlanSkillsDir,
  getVendoredSkillsDir,
} from "../../../store/paths.js";
import { getCapabilityClient } from "../registry/clients.js";
import { placeAppSkills } from "./app-skills.js";
import { skillNames } from "./skill-folder.js";
import { dropFormerSkills, syncCapabilitySkills } from "./sync-skills.js";

/** The app's skills that Cowork's agents may use, and the purpose of each. */
export const COWORKER_SKILLS: readonly { name: string; purpose: string }[] = [
  { name: "dna", purpose: "designing distinctive websites, landing pages, and wireframes" },
  { name: "project-architect", purpose: "writing proposals, SOWs, specs, and estimates" },
  { name: "elementor-ready", purpose: "producing Elementor-importable page templates" },
  { name: "image-cleanup", purpose: "cleaning up images (watermark / background removal)" },
  { name: "ticket-builder", purpose: "creating GitHub / Teamwork tickets from a request" },
  { name: "time-tracker", purpose: "logging time to Teamwork" },
];

export const MARKETING_PLAN = "marketing-plan";

/**
 * The results of `ensureSkills` by folder, including those still being prepared. Entries without skills are removed, so
 * that the next call tries again.
 */
const ready = new Map<string, Promise<string | null>>();

/** Call this after a sign-out, because the next user's team may have other skills. */
export const forgetAppSkills = (): void => ready.clear();

interface SkillSet {
  folder: string;
  /** The app's own skills, and the folder that they come from. */
  names: readonly string[];
  from: string;
  /** The family in the registry whose skills are added to the app's own. */
  family: string;
}

function ensureSkills(config: AppConfig, set: SkillSet): Promise<string | null> {
  const known = ready.get(set.folder);
  if (known) return known;
  const preparing = prepare(config, set);
  ready.set(set.folder, preparing);
  void preparing.then((found) => {
    if (found === null && ready.get(set.folder) === preparing) ready.delete(set.folder);
  });
  return preparing;
}

async function prepare(config: AppConfig, { folder, names, from, family }: SkillSet): Promise<string | null> {
  const warn = (reason: string) => logWarning("coworker", `vendored ${family} skills unavailable: ${reason}`);
  const client = getCapabilityClient(config);
  try {
    await dropFormerSkills(folder, client?.workersUrl);
    if (!(await placeAppSkills(folder, from, names))) warn(`${from} holds none`);
  } catch (error) {
    warn(errorMessage(error));
  }
  return syncCapabilitySkills(family, folder, client);
}

/** Returns the folder with the skills for agents that write mails and proposals. Null if there are none. */
export function ensureCoworkerSkills(config: AppConfig): Promise<string | null> {
  return ensureSkills(config, {
    folder: getCoworkerSkillsDir(),
    names: COWORKER_SKILLS.map(({ name }) => name),
    from: getBundledSkillsDir(),
    family: "proposals",
  });
}

/** Returns the folder with the skill for marketing plans. Null if it isn't available. */
export function ensureMarketingPlanSkills(config: AppConfig): Promise<string | null> {
  return ensureSkills(config, {
    folder: getMarketingPlanSkillsDir(),
    names: [MARKETING_PLAN],
    from: getVendoredSkillsDir(),
    family: "marketing",
  });
}

/** Returns the options for an agent that writes texts, so that it can use the available skills. */
export async function appSkillRunOptions(
  config: AppConfig,
  system: string,
  tools: readonly string[],
): Promise<SkillRunOptions> {
  const cwd = await ensureCoworkerSkills(config);
  if (cwd === null) return { system, tools: [...tools] };
  const there = new Set(await skillNames(cwd));
  const purposes = COWORKER_SKILLS.filter(({ name }) => there.has(name)).map(({ purpose }) => `- ${purpose}`);
  const lines = [
    "You have specialized skills available via the Skill tool. Use one when it fits the task:",
    ...purposes,
  ];
  // If none of the app's own skills is available, add nothing to the prompt, because the agent knows all other skills
  // from their descriptions.
  const addition = purposes.length > 0 ? `\n\n${lines.join("\n")}` : "";
  return { system: system + addition, tools: [...tools, "Skill"], cwd };
}

/** Returns the options for an agent that writes a marketing plan. */
export async function skillRunOptions(
  config: AppConfig,
  system: string,
  tools: readonly string[],
): Promise<SkillRunOptions> {
  const cwd = await ensureMarketingPlanSkills(config);
  if (cwd === null) return { system, tools: [...tools] };
  const addition =
    "\n\nYou have the marketing-plan skill available via the Skill tool. Use it to build this plan, then return your result.";
  return { system: system + addition, tools: [...tools, "Skill"], cwd };
}
