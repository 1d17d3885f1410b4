/*
 * Chooses one of three fixed texts that tell an agent how to use its design skill. The skill list
 * decides whether there is any text, and the state of a finished design decides which one.
 */
import type { FinishedDesign } from "../../agents/context.js";
import { resolveSkillAliases } from "../../agents/worktrees/skills.js";

const FROM_FEEDBACK = "MANDATORY: this task revises a finished design from client feedback.";
const PUBLISHED =
  "MANDATORY: this design is published, and its pages are in `output/`. If what follows is the brief that it was made from, ask first what should change, and don't build it again from scratch.";
/**
 * Follows FROM_FEEDBACK or PUBLISHED after a single space, so it has to begin as a sentence of its
 * own.
 */
const FOR_REVISIONS =
  "Invoke the dna skill with the Skill tool BEFORE changing any markup or styles, and follow its refinement phase (skills/05-refinement.md). Discovery is done: do not run discovery again or recompose the design system unless the feedback asks for it. Run the skill's presentation gate on the design before showing or publishing it.";
const FOR_NEW_WORK =
  "MANDATORY for any design, layout, UI, or visual work in this task: invoke the dna skill with the Skill tool BEFORE writing any markup or styles, and follow it. Run its discovery and anti-AI-look gates, do not skip discovery, and do not fall back to a generic centered hero, three equal cards, or a plain numbered list. The result must pass the skill's anti-pattern rules (distinctive typography, deliberate layout, real visual hierarchy), not Claude's default design instincts.";

/**
 * Returns an instruction to use the design skill, with a blank line after it. Empty if the agent doesn't have that
 * skill.
 */
export function designSkillInstruction(
  skills: readonly string[],
  finished: FinishedDesign | null = null,
): string {
  // Aliases are resolved first, so a list with only "frontend-design-engine" also counts as having
  // "dna".
  if (!resolveSkillAliases(skills).includes("dna")) return "";
  if (!finished) return `${FOR_NEW_WORK}\n\n`;
  // "commented on" selects FROM_FEEDBACK. Every other non-null state gets PUBLISHED, so a new
  // state would need its own case here.
  return `${finished === "commented on" ? FROM_FEEDBACK : PUBLISHED} ${FOR_REVISIONS}\n\n`;
}
