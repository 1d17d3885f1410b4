import type { CompleteCardDefaults } from "../../../common/card-defaults.js";

type Stored = Partial<Pick<CompleteCardDefaults, "baseRef">> | null | undefined;

interface Branches {
  current: string;
  branches: readonly { name: string }[];
}

/**
 * From which branch a card starts that nobody chose one for, as its form shows it. The rules are those of the server:
 * this machine's choice was made for all projects, so it counts only where it exists. Empty where the server has to say.
 */
export function usualBase(project: Stored, machine: Stored, branches: Branches | undefined): string {
  const chosen = project?.baseRef?.trim();
  if (chosen) return chosen;
  // Without any branch, "current" is only a guess.
  if (!branches || branches.branches.length === 0) return "";
  const usual = machine?.baseRef?.trim();
  const isThere = branches.branches.some(({ name }) => name === usual || name === `origin/${usual}`);
  return usual && isThere ? usual : branches.current;
}
