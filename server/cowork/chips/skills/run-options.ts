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

/** The app's skills that Cowork's agents may use, each with what it is for. */
export const COWORKER_SKILLS: readonly { name: string; purpose: string }[] = [
  { name: "dna", purpose: "designing distinctive websites, landing pages, and wireframes" },
  { name: "project-architect", purpose: "writing proposals, SOWs, specs, and estimates" },
  { name: "elementor-ready", purpose: "producing Elementor-importable page templates" },
  { name: "image-cleanup", purpose: "cleaning up images (watermark / background removal)" },
  { name: "ticket-builder", purpose: "creating GitHub / Teamwork tickets from a request" },
  { name: "time-tracker", purpose: "logging time to Teamwork" },
];

export const MARKETING_PLAN = "marketing-plan";

/** By folder: what is under way, or has brought skills. Without any the next call tries again. */
const ready = new Map<string, Promise<string | null>>();

/** Another user may have another team, with other skills. */
export const forgetAppSkills = (): void => ready.clear();

interface SkillSet {
  folder: string;
  /** The app's own skills, and where it has them. */
  names: readonly string[];
  from: string;
  /** The registry's skills that come on top. */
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

/** The folder with the skills of agents that write mails and proposals; null when there are none. */
export function ensureCoworkerSkills(config: AppConfig): Promise<string | null> {
  return ensureSkills(config, {
    folder: getCoworkerSkillsDir(),
    names: COWORKER_SKILLS.map(({ name }) => name),
    from: getBundledSkillsDir(),
    family: "proposals",
  });
}

/** The folder with the skill that marketing plans are made with; null when there is none. */
export function ensureMarketingPlanSkills(config: AppConfig): Promise<string | null> {
  return ensureSkills(config, {
    folder: getMarketingPlanSkillsDir(),
    names: [MARKETING_PLAN],
    from: getVendoredSkillsDir(),
    family: "marketing",
  });
}

/** What a text-writing agent is started with, so that it finds the skills that there are. */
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
  // Without any of the app's own, the agent still knows the others by their descriptions.
  const addition = purposes.length > 0 ? `\n\n${lines.join("\n")}` : "";
  return { system: system + addition, tools: [...tools, "Skill"], cwd };
}

/** The same for an agent that writes a marketing plan. */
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
