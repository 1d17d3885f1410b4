import type { Command } from "commander";
import type { AppConfig } from "../common/records/config.js";

/** Called with the command's arguments in their order, then its options. */
export type Action = OmitThisParameter<Parameters<Command["action"]>[0]>;

interface Row {
  /** The words that call it; empty for the default command. */
  path: string;
  description: string;
  arguments?: readonly { name: string; description: string }[];
  options?: readonly { flags: string; description?: string; default?: string; isRequired?: boolean }[];
  /** Runs until it is stopped, so an error in one of its tasks must not end it. */
  isService?: boolean;
}

interface OrdinaryRow extends Row {
  isHook?: false;
  /** The module is loaded only when its command runs. */
  load(startUpConfig: AppConfig): Promise<Action>;
}

/**
 * A command that agents call, and wait for, at every step. It makes its own preparations, since most calls need
 * none, and it never fails: the agent would take that for a fault in its work.
 */
interface HookRow extends Row {
  isHook: true;
  load(): Promise<Action>;
}

export type CommandRow = OrdinaryRow | HookRow;

/** Words that have commands below them. */
export const GROUPS: Readonly<Record<string, string>> = { hooks: "Manage Claude Code hooks" };

/** Each path also stands in `CLI_COMMANDS`, for code that can't look here. */
export const COMMANDS: readonly CommandRow[] = [
  {
    path: "",
    description: "Kanban board for orchestrating Claude Code sessions",
    options: [
      {
        flags: "--no-open",
        description:
          "start the server without launching the viewer/browser (the development runner passes it, " +
          "so that its restarts do not open a new window each time)",
      },
    ],
    isService: true,
    async load(config) {
      const { startServerCommand } = await import("../server/boot/start-server-command.js");
      return (options) => startServerCommand(config, options);
    },
  },
  {
    path: "add",
    description: "Register a project directory",
    arguments: [{ name: "<dir>", description: "Path to the project repository" }],
    options: [{ flags: "-n, --name <name>", description: "Custom project name" }],
    load: async () => (await import("./commands/add.js")).addProject,
  },
  {
    path: "remove",
    description: "Unregister a project",
    arguments: [{ name: "<project>", description: "Project slug" }],
    load: async () => (await import("./commands/remove.js")).removeProject,
  },
  {
    path: "list",
    description: "List all registered projects",
    load: async () => (await import("./commands/list.js")).listProjects,
  },
  {
    path: "task",
    description: "Create a new task card for a project",
    arguments: [
      { name: "<project>", description: "Project slug" },
      { name: "<prompt>", description: "Task prompt/description" },
    ],
    options: [
      { flags: "-d, --direct", description: "Use direct mode instead of worktree" },
      { flags: "-b, --base <ref>", description: "Base git ref", default: "main" },
    ],
    load: async () => (await import("./commands/task.js")).createTask,
  },
  {
    path: "status",
    description: "Show all active sessions across projects",
    load: async () => (await import("./commands/status.js")).showStatus,
  },
  {
    path: "config",
    description: "Get or set configuration values",
    arguments: [
      { name: "<action>", description: "get or set" },
      { name: "[key]", description: "Config key" },
      { name: "[value]", description: "Config value (for set)" },
    ],
    load: async () => (await import("./commands/config.js")).configure,
  },
  {
    path: "hooks install",
    description: "Install plenara activity hooks into a workspace",
    arguments: [
      { name: "<dir>", description: "Path to the workspace (repo or worktree), not its .claude dir" },
    ],
    options: [
      { flags: "--source <slug>", isRequired: true },
      { flags: "--task-id <taskId>", isRequired: true },
    ],
    load: async () => (await import("./hooks/install.js")).installHooks,
  },
  {
    path: "hooks scope-check",
    description:
      "Claude Code UserPromptSubmit hook: warn when a prompt looks outside the project's agreed scope",
    options: [{ flags: "--slug <slug>", isRequired: true }],
    isHook: true,
    load: async () => (await import("./hooks/scope-check.js")).scopeCheckHook,
  },
  {
    path: "hooks ingest",
    description: "Process an incoming hook event",
    options: [
      { flags: "--event <event>", isRequired: true },
      { flags: "--source <source>", isRequired: true },
      { flags: "--task-id <taskId>" },
      { flags: "--tool-name <toolName>" },
      { flags: "--tool-input <toolInput>" },
    ],
    isHook: true,
    load: async () => (await import("./hooks/ingest.js")).ingestHook,
  },
  {
    path: "memory-capture",
    description: "Claude Code UserPromptSubmit hook: auto-capture trigger-phrase learnings to shared memory",
    options: [{ flags: "--slug <slug>", isRequired: true }],
    isHook: true,
    load: async () => (await import("./hooks/memory-capture.js")).memoryCaptureHook,
  },
];
