import { ownValue } from "../json.js";
import { DELIVERABLE_BRIEF, PROPOSAL_SKILL } from "./proposals.js";

/** What a chip may do that names no tools. */
export const DEFAULT_CHIP_TOOLS: readonly string[] = ["Read", "Write", "Edit", "Glob", "Grep"];

interface ToldChip {
  id: string;
  description?: string | null | undefined;
  briefGuidance?: string | null | undefined;
  /** Whether it has a text of its own that says what to do. */
  hasSkill?: boolean | null | undefined;
  dependsOn?: readonly { id: string }[] | null | undefined;
}

/**
 * What a chip's agent is told beside its skills. A description counts only where nothing else says what to do: it can
 * change without any reviewer seeing it.
 */
export function chipGuidance(chip: ToldChip): string {
  return briefOf(chip) || (isTaughtBySkill(chip) ? "" : chip.description) || "";
}

/** Whether the description of a chip is among its agent's instructions. */
export const isTaughtByDescription = (chip: Omit<ToldChip, "description">): boolean =>
  !briefOf(chip) && !isTaughtBySkill(chip);

const briefOf = ({ id, briefGuidance }: ToldChip) => briefGuidance || ownValue(DELIVERABLE_BRIEF, id);

/** The skill of all proposals says how to write one, and not which. */
const isTaughtBySkill = ({ hasSkill, dependsOn }: ToldChip) =>
  hasSkill === true || (dependsOn ?? []).some(({ id }) => id !== PROPOSAL_SKILL);
