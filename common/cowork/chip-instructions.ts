import { ownValue } from "../json.js";
import { DELIVERABLE_BRIEF, PROPOSAL_SKILL } from "./proposals.js";

/** The tools of a chip that names none. */
export const DEFAULT_CHIP_TOOLS: readonly string[] = ["Read", "Write", "Edit", "Glob", "Grep"];

interface InstructedChip {
  id: string;
  description?: string | null | undefined;
  briefGuidance?: string | null | undefined;
  /** Whether the chip has its own skill that says what to do. */
  hasSkill?: boolean | null | undefined;
  dependsOn?: readonly { id: string }[] | null | undefined;
}

/**
 * Returns a chip's instructions that aren't in its skills. The description only counts if nothing else says what to do,
 * because it can change without a review.
 */
export function chipGuidance(chip: InstructedChip): string {
  return briefOf(chip) || (isTaughtBySkill(chip) ? "" : chip.description) || "";
}

/** Whether a chip's description is part of its agent's instructions. */
export const isTaughtByDescription = (chip: Omit<InstructedChip, "description">): boolean =>
  !briefOf(chip) && !isTaughtBySkill(chip);

const briefOf = ({ id, briefGuidance }: InstructedChip) => briefGuidance || ownValue(DELIVERABLE_BRIEF, id);

/**
 * Whether a skill tells the agent what to do. The shared skill for proposals doesn't count, because it says how to
 * write a document, but not which one.
 */
const isTaughtBySkill = ({ hasSkill, dependsOn }: InstructedChip) =>
  hasSkill === true || (dependsOn ?? []).some(({ id }) => id !== PROPOSAL_SKILL);
