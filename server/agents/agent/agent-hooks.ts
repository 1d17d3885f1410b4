import { mkdir } from "node:fs/promises";
import { dirname, relative } from "node:path";
import { isObject, type JsonObject } from "../../../common/json.js";
import {
  AGENT_HOOK_EVENTS,
  type CliInvocation,
  cliInvocation,
  cliShellCommand,
} from "../../lib/self-invocation.js";
import { changeForeignJson } from "../../store/foreign-json.js";
import { readJsonFile, UnreadableFileError } from "../../store/json-file.js";
import { LeadsOutsideError } from "../session/workspace-files.js";
import { areOwnSettings, settingsLocalPath } from "./settings-path.js";

export { settingsLocalPath } from "./settings-path.js";

/** The card that an agent's activity belongs to. */
export interface HookTarget {
  /** The project's slug. */
  source: string;
  /** The card's id. */
  taskId: string;
}

export interface HookGroup {
  hooks: { type: "command"; command: string }[];
  matcher?: string;
}

/** Each command ends with one of these words as a shell comment, so that we can find it again. */
const ACTIVITY_COMMENT = "plenara";
const MEMORY_CAPTURE = "plenara-memory-capture";
const SCOPE_CHECK = "plenara-scope-check";
/** The commands of all activity hooks contain this, no matter which version of Plenara wrote them. */
const ACTIVITY_MARK = "'hooks' 'ingest'";

const PROMPT_EVENT = "UserPromptSubmit";

/** Returns the hooks that report an agent's activity, in the format of the agent's settings. */
export function agentHooksSettings(
  target: HookTarget,
  cli: CliInvocation = cliInvocation(),
): { hooks: Record<string, HookGroup[]> } {
  const groups = AGENT_HOOK_EVENTS.map(({ event, matcher }): [string, HookGroup[]] => {
    const args = ["hooks", "ingest", "--event", event, "--source", target.source, "--task-id", target.taskId];
    const group = hookGroup(cliShellCommand(cli, args), ACTIVITY_COMMENT);
    return [event, [matcher ? { ...group, matcher } : group]];
  });
  return { hooks: Object.fromEntries(groups) };
}

/** Installs hooks that report an agent's activity in this workspace to its card. Replaces earlier ones. */
export async function installAgentHooks(
  workspace: string,
  target: HookTarget,
  cli?: CliInvocation,
): Promise<void> {
  await changeHooks(workspace, (hooks) => {
    for (const [event, own] of Object.entries(agentHooksSettings(target, cli).hooks)) {
      hooks.replace(event, ACTIVITY_MARK, own);
    }
  });
}

/**
 * Checks whether an agent in this workspace reports its activity. It doesn't if the hooks couldn't be installed,
 * because its settings are damaged or read-only, or are a link that leads out of the workspace.
 */
export async function hasAgentHooks(workspace: string): Promise<boolean> {
  if (!(await areOwnSettings(workspace))) return false;
  const settings = await readJsonFile<JsonObject>(settingsLocalPath(workspace));
  return JSON.stringify(settings?.hooks ?? {}).includes(ACTIVITY_MARK);
}

/**
 * Installs a hook that runs a command on every prompt that the user submits. Replaces earlier hooks with the same
 * `marker`.
 */
export async function installPromptSubmitHook(
  workspace: string,
  marker: string,
  command: string,
): Promise<void> {
  await changeHooks(workspace, (hooks) => hooks.replace(PROMPT_EVENT, marker, [hookGroup(command, marker)]));
}

export async function installMemoryCaptureHook(
  workspace: string,
  slug: string,
  cli: CliInvocation = cliInvocation(),
): Promise<void> {
  const command = cliShellCommand(cli, ["memory-capture", "--slug", slug]);
  await installPromptSubmitHook(workspace, MEMORY_CAPTURE, command);
}

export async function installScopeCheckHook(
  workspace: string,
  slug: string,
  cli: CliInvocation = cliInvocation(),
): Promise<void> {
  const command = cliShellCommand(cli, ["hooks", "scope-check", "--slug", slug]);
  await installPromptSubmitHook(workspace, SCOPE_CHECK, command);
}

/**
 * Removes the hook of `installScopeCheckHook`. Does nothing if there is none, if the settings can't be parsed, or if
 * they don't belong to this workspace.
 */
export async function removeScopeCheckHook(workspace: string): Promise<void> {
  try {
    if (!(await areOwnSettings(workspace))) return;
    await changeForeignJson(settingsLocalPath(workspace), (settings) => {
      const hooks = isObject(settings?.hooks) ? settings.hooks : {};
      const groups: unknown = hooks[PROMPT_EVENT];
      if (!Array.isArray(groups)) return null;
      const kept = groups.filter((group) => !runsCommandWith(group, SCOPE_CHECK));
      if (kept.length === groups.length) return null;
      return written({ ...settings, hooks: { ...hooks, [PROMPT_EVENT]: kept } });
    });
  } catch (error) {
    if (!(error instanceof UnreadableFileError)) throw error;
  }
}

function hookGroup(command: string, marker: string): HookGroup {
  return { hooks: [{ type: "command", command: `${command} # ${marker}` }] };
}

interface HookEdit {
  /** Removes an event's hooks whose commands contain the mark, and adds `own` at the end. */
  replace(event: string, mark: string, own: HookGroup[]): void;
}

async function changeHooks(workspace: string, edit: (hooks: HookEdit) => void): Promise<void> {
  const path = settingsLocalPath(workspace);
  if (!(await areOwnSettings(workspace))) throw new LeadsOutsideError(workspace, relative(workspace, path));
  await mkdir(dirname(path), { recursive: true });
  await changeForeignJson(path, (settings) => {
    const before = settings?.hooks ?? {};
    // The user's hooks have a format that we don't know, so adding ours could break them.
    if (!isObject(before)) throw new UnreadableFileError(path);
    const hooks: JsonObject = { ...before };
    edit({
      replace(event, mark, own) {
        const groups = Object.hasOwn(hooks, event) ? hooks[event] : [];
        if (!Array.isArray(groups)) throw new UnreadableFileError(path);
        hooks[event] = [...groups.filter((group) => !runsCommandWith(group, mark)), ...own];
      },
    });
    return written({ ...settings, hooks });
  });
}

function runsCommandWith(group: unknown, mark: string): boolean {
  const hooks: unknown[] = isObject(group) && Array.isArray(group.hooks) ? group.hooks : [];
  return hooks.some(
    (hook) => isObject(hook) && typeof hook.command === "string" && hook.command.includes(mark),
  );
}

function written(settings: JsonObject): string {
  return `${JSON.stringify(settings, null, 2)}\n`;
}
