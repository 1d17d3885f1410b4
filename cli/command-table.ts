import type { Command } from "commander";
import type { AppConfig } from "../common/records/config.js";

/** Called with the command's arguments in their order, then its options. */
export type Action = OmitThisParameter<Parameters<Command["action"]>[0]>;

export interface CommandRow {
  /** The word that calls it; empty for the default command. */
  path: string;
  description: string;
  arguments?: readonly { name: string; description: string }[];
  options?: readonly { flags: string; description: string; default?: string }[];
  /** Runs until it is stopped, so an error in one of its tasks must not end it. */
  isService?: boolean;
  /** The module is loaded only when its command runs. */
  load(startUpConfig: AppConfig): Promise<Action>;
}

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
];
