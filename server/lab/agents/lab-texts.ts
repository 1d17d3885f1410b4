import { flatten, stackLines } from "../text-lines.js";

/** What agents are told about a Lab. Paths are relative to the folder that the agent works in. */
export interface LabInfo {
  /** Null if we don't know which blueprint the files belong to. */
  id: string | null;
  name: string | null;
  mdRelPath: string;
  jsonRelPath: string | null;
  stack: string;
}

/**
 * Returns what an agent must know about the Labs before it writes code. Empty if there are none. `skippedFiles` are
 * committed files that we have replaced with newer copies and hidden from git. Git may refuse a merge because of them
 * without saying why, so the text contains the command that helps.
 */
export function labPromptBlock(labs: readonly LabInfo[], skippedFiles: readonly string[] = []): string {
  const block = describeLabs(labs);
  if (!block || skippedFiles.length === 0) return block;
  const files = skippedFiles.join(" ");
  return `${block}\nIf git refuses a merge because of these files: \`git update-index --no-skip-worktree ${files} && git checkout -- ${files}\``;
}

function describeLabs(labs: readonly LabInfo[]): string {
  const [only, ...others] = labs;
  if (!only) return "";
  if (others.length === 0) {
    const name = only.name === null ? "" : `, "${flatten(only.name)}",`;
    const first = `This repository has a Lab (architecture map)${name} at ${pathsOf(only)}. Read it before you design or write code, and build to it.`;
    return [first, ...factsOf(only, "Tech stack for this Lab:")].join("\n");
  }
  const lines = labs.flatMap((lab) => {
    const name = lab.name === null ? "" : ` "${flatten(lab.name)}"`;
    return [`Lab${name}: ${pathsOf(lab)}`, ...factsOf(lab, "Tech stack:")];
  });
  return [
    "This repository has Labs (architecture maps). Read each before you design or write code, and build to them.",
    ...lines,
  ].join("\n");
}

function pathsOf({ mdRelPath, jsonRelPath }: LabInfo): string {
  return jsonRelPath === null ? mdRelPath : `${mdRelPath} (data: ${jsonRelPath})`;
}

function factsOf({ id, stack }: LabInfo, heading: string): string[] {
  const technologies = stackLines(stack);
  return [
    ...(technologies.length > 0 ? [heading, ...technologies] : []),
    ...(id === null ? [] : [proposeHint(id)]),
  ];
}

/**
 * Explains to an agent how to record a change to the architecture. The command is an example, except for the
 * blueprint's id.
 */
function proposeHint(id: string): string {
  const example = `plenara blueprint propose --blueprint ${id} --add "service:Name" --link "<fromId>-><toId>:label" --note "why"`;
  return (
    `If you add or remove architecture, record it: ${example}. It queues for the user's review unless the Lab is set ` +
    "to direct writes."
  );
}

export interface LabBuild {
  name: string;
  mdRelPath: string;
  jsonRelPath: string;
  stack: string;
}

/** Returns the prompt for a card that builds what a Lab describes. */
export function labBuildPrompt({ name, mdRelPath, jsonRelPath, stack }: LabBuild): string {
  const technologies = stackLines(stack);
  return [
    `Build the system that the Lab "${flatten(name)}" draws, in this repository.`,
    "",
    `The Lab is at ${mdRelPath} (data: ${jsonRelPath}). Read its notes and every board before you write code. If it is not there, stop and say so: the Lab has to be synced to the project and committed first.`,
    "Where the Lab marks text [to confirm], use the Lab's stated default and record the choice in DECISIONS.md.",
    "Where the Lab marks text [verify in spike], prove it before you depend on it, or list it in DECISIONS.md.",
    "",
    ...(technologies.length > 0
      ? ["Tech stack:", ...technologies]
      : ["Tech stack: not set. Choose one that fits the Lab and record it in DECISIONS.md."]),
    "",
    "Commit as you go with clear messages. When you finish, write README.md (layout, build, run, test) and keep DECISIONS.md current.",
  ].join("\n");
}
