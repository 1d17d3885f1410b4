import type { CompleteCardDefaults } from "../../../common/card-defaults.js";

type Stored = Partial<Pick<CompleteCardDefaults, "baseRef">> | null | undefined;

interface Branches {
  current: string;
  branches: readonly { name: string }[];
}

/**
 * Returns the branch from which a card starts if the user doesn't choose one, to show it in the card's form. Follows
 * the server's rules: the machine's default was chosen for all projects, so it only counts if this project has that
 * branch. Empty if only the server can decide.
 */
export function usualBase(project: Stored, machine: Stored, branches: Branches | undefined): string {
  const chosen = project?.baseRef?.trim();
  if (chosen) return chosen;
  // Without any branches, `current` is only a guess, so leave the decision to the server.
  if (!branches || branches.branches.length === 0) return "";
  const usual = machine?.baseRef?.trim();
  const isThere = branches.branches.some(({ name }) => name === usual || name === `origin/${usual}`);
  return usual && isThere ? usual : branches.current;
}
