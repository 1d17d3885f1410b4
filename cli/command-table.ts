/*
 * Describes the commands as data: the words that call each one, its arguments and options, and how
 * to load its code. The rows written here name their modules inside `load`, so reading the table
 * doesn't import them. `isHook` and `startUp` tell the kinds of row apart and decide whether
 * `load` is given the configuration. The organization commands and tool servers come from tables
 * of their own and are spread into the same list.
 */
import type { Command } from "commander";
import type { AppConfig } from "../common/records/config.js";
import { ORGANIZATION_COMMANDS } from "./organization-commands.js";
import { TOOL_SERVERS } from "./tool-servers.js";

/** Called with the command's arguments in order, then its options. */
export type Action = OmitThisParameter<Parameters<Command["action"]>[0]>;

/**
 * `flags` follows commander's notation. `--name <name>` takes a value, while a flag alone, such as
 * `--force`, is a switch. The action finds the value under the long name in camel case, so
 * `--task-id <taskId>` arrives as `taskId`.
 */
interface CommandOption {
  flags: string;
  description?: string;
  default?: string;
  isRequired?: boolean;
  /** Whether the option can be used several times. Its values are then collected in a list. */
  isRepeatable?: boolean;
}

/**
 * What all kinds of row share. `isHook` and `startUp` are left to the interfaces below, because
 * their types differ per kind.
 */
interface Row {
  /** The words that call the command. Empty for the default command. */
  path: string;
  description: string;
  /**
   * The order here is the order on the command line. `<x>` must be given, `[x]` may be left out,
   * and `[x...]` collects the remaining words in a list.
   */
  arguments?: readonly { name: string; description: string }[];
  options?: readonly CommandOption[];
  /** Whether the command runs until it is stopped, as the server does. An error in one of its tasks must not end it. */
  isService?: boolean;
  /** Whether the help leaves out the command, because only programs call it. */
  isHidden?: boolean;
  /** Whether the command accepts any further words and options. */
  takesAnything?: boolean;
}

/**
 * The kind that a row gets when it sets neither `isHook` nor `startUp`. Once those two are ruled
 * out, TypeScript narrows a `CommandRow` to this type, the only one whose `load` takes the
 * configuration.
 */
interface OrdinaryRow extends Row {
  isHook?: false;
  startUp?: undefined;
  /** Loads the command's module. Only called when the command runs, so that other commands start faster. */
  load(startUpConfig: AppConfig): Promise<Action>;
}

/**
 * A command that agents call at every step and wait for. It does its own start-up, because most calls need none. It
 * never fails, because the agent would take that for a fault in its work.
 */
interface HookRow extends Row {
  isHook: true;
  startUp?: undefined;
  load(): Promise<Action>;
}

/**
 * A command that also works without the configuration. "optional": a damaged configuration doesn't stop it, because
 * agents need its tools. "none": not even the data directory is read. "own": the command does the start-up itself if it
 * needs one. Its code and the start-up are then built into one file, which loads in half the time.
 */
interface UnconfiguredRow extends Row {
  isHook?: false;
  /**
   * Required, unlike in the other kinds: a row that omits it is an `OrdinaryRow` and depends on
   * the configuration.
   */
  startUp: "optional" | "none" | "own";
  load(): Promise<Action>;
}

/**
 * Each member types both `isHook` and `startUp`, so a row that mixes the kinds, such as a hook
 * with `startUp: "none"`, doesn't compile.
 */
export type CommandRow = OrdinaryRow | HookRow | UnconfiguredRow;

/** The first words of commands that consist of two. */
export const GROUPS: Readonly<Record<string, string>> = {
  hooks: "Manage Claude Code hooks",
  blueprint: "Work with architecture blueprints",
  harness: "The Kelvaro team harness: CLAUDE.md, rules, hooks, commands and skills for every session",
  brand: "The organization's own brand",
  sites: "Manage the deployed-sites registry",
  quellan: "Sign this machine in to Quellan from the dev build (the desktop app signs in itself)",
};

/** Each path must also be in `CLI_COMMANDS`, for code that can't import this table. */
export const COMMANDS: readonly CommandRow[] = [
  {
    path: "",
    description:
      "Kanban board for orchestrating Claude Code sessions. Without a command: start the server and open the page.",
    options: [
      {
        flags: "--no-open",
        description:
          "start the server without launching the viewer/browser (the development runner passes it, " +
          "so that its restarts do not open a new window each time)",
      },
    ],
    isService: true,
    startUp: "own",
    // The import sits inside the function, so the module is read when the command runs. Most rows
    // below do the same and hand over one export as the action. By commander's rule for `--no-`
    // flags, the action gets `open: false` with `--no-open` and `open: true` without it.
    load: async () => (await import("./commands/serve.js")).serve,
  },
  {
    path: "add",
    description: "Register a project directory",
    arguments: [{ name: "<dir>", description: "Path to the project repository" }],
    options: [{ flags: "-n, --name <name>", description: "Custom project name" }],
    // `-n` and `--name` both arrive as `options.name`. The options come after the arguments, which
    // is why `addProject` takes the folder first.
    load: async () => (await import("./commands/add.js")).addProject,
  },
  {
    path: "remove",
    description: "Unregister a project and delete its board; the code stays",
    arguments: [{ name: "<project>", description: "Project slug or name" }],
    load: async () => (await import("./commands/remove.js")).removeProject,
  },
  {
    path: "list",
    description: "List all registered projects",
    startUp: "own",
    // With "own", no start-up has happened when this is called, so the module must do whatever
    // part of it the command needs.
    load: async () => (await import("./commands/list.js")).listProjects,
  },
  {
    path: "task",
    description: "Create a new task card for a project",
    arguments: [
      { name: "<project>", description: "Project slug, name or folder" },
      { name: "<prompt>", description: "Task prompt/description" },
    ],
    options: [
      { flags: "-s, --start", description: "Start the task immediately" },
      { flags: "-d, --direct", description: "Use direct mode instead of worktree" },
      { flags: "-b, --base <ref>", description: "Base git ref (default: the project's)" },
    ],
    // The action is called with the project, the prompt and then the options. `Action` doesn't
    // check the parameters, so swapping the two entries in `arguments` would swap the values
    // without a compile error.
    load: async () => (await import("./commands/task.js")).createTask,
  },
  {
    path: "claude",
    description: "Open Claude in this terminal, bound to the project brain and a card (no window)",
    arguments: [
      {
        name: "[args...]",
        description: "name=<card title> (required) project=<slug> prompt=<text> repos=<repo,repo>",
      },
    ],
    // `[args...]` reaches the action as a single list: `name="Fix login" project=shop` becomes
    // `["name=Fix login", "project=shop"]`. To commander these are plain words, so it can't
    // enforce that `name` is required. That is left to the code that parses the list.
    load: async () => (await import("./claude/index.js")).openClaude,
  },
  {
    path: "status",
    description: "Show all active sessions across projects",
    startUp: "own",
    load: async () => (await import("./commands/status.js")).showStatus,
  },
  {
    path: "config",
    description: "Get or set configuration values. `plenara config get` shows the settings.",
    arguments: [
      { name: "<action>", description: "get or set" },
      { name: "[key]", description: "Config key" },
      { name: "[value]", description: "Config value (for set)" },
    ],
    // Commander accepts the command without a key or value and passes undefined for them. That
    // `set` needs both can't be expressed in this row, so the action has to check it.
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
    // The first word of a path with two words has its help text in `GROUPS`, which the three
    // `hooks` rows share. A command with a new first word needs an entry there too.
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
    // The task id, tool name and tool input may be missing. They are then undefined, and the hook
    // has to cope with that, because it must not fail.
    load: async () => (await import("./hooks/ingest.js")).ingestHook,
  },
  {
    path: "memory-capture",
    description: "Claude Code UserPromptSubmit hook: auto-capture trigger-phrase learnings to shared memory",
    options: [{ flags: "--slug <slug>", isRequired: true }],
    isHook: true,
    // `isHook` decides how a row is treated, not the word `hooks` in its path. This command is a
    // hook without that word, while `hooks install` has the word but is an ordinary row.
    load: async () => (await import("./hooks/memory-capture.js")).memoryCaptureHook,
  },
  {
    path: "blueprint propose",
    description: "Record structural changes back into a blueprint (queued for review by default)",
    options: [
      {
        flags: "--blueprint <idOrSlug>",
        description: "Blueprint id, or its name/slug when it covers this dir",
        isRequired: true,
      },
      { flags: "--board <key>", description: "Board to change", default: "root" },
      {
        flags: "--add <spec>",
        description: 'Add a node, "type:Name" — refs r1, r2… in order (repeatable)',
        isRepeatable: true,
      },
      {
        flags: "--link <spec>",
        description: 'Connect, "from->to[:label]" — either end may be a ref (repeatable)',
        isRepeatable: true,
      },
      {
        flags: "--remove <nodeId>",
        description: "Remove a node and its connections (repeatable)",
        isRepeatable: true,
      },
      {
        flags: "--remove-edge <edgeId>",
        description: "Remove one connection (repeatable)",
        isRepeatable: true,
      },
      {
        flags: "--rename <spec>",
        description: 'Rename a node, "nodeId=New Name" (repeatable)',
        isRepeatable: true,
      },
      { flags: "--note <text>", description: "Why, in your own words" },
    ],
    // Skip the start-up, because the running server does the work. Without a server, the command can't do anything.
    startUp: "own",
    // A repeatable option keeps the order in which its values were given, and the refs depend on
    // that. The first `--add` becomes r1 and the second r2, so `--link "r1->r2:calls"` can join
    // two nodes that have no id yet. Without `--board`, the change goes to the board "root".
    load: async () => (await import("./commands/blueprint-propose.js")).runBlueprintPropose,
  },
  {
    path: "sessions",
    description:
      "List session records that outlived their work, and close them. Dry run unless --apply; transcripts are never " +
      "touched.",
    options: [
      { flags: "--apply", description: "Close the finished and orphaned records." },
      { flags: "--all", description: "Show every record, not only the closable ones." },
    ],
    // A switch that isn't given is undefined, not false, so the action must treat a missing
    // `apply` as a dry run. The same holds for the later rows with `--apply`.
    load: async () => (await import("./maintenance/sessions.js")).sessionsAudit,
  },
  {
    path: "harness install",
    description:
      "Install the team harness that ships with the app into ~/.claude. The packaged app does this itself after an " +
      "update. A development install does it only after this command has been run once, on the first boot after the " +
      "shipped harness changes.",
    options: [{ flags: "--force", description: "Run setup.sh even when this version is already installed." }],
    load: async () => (await import("./commands/harness-install.js")).installHarness,
  },
  {
    path: "doctor",
    description:
      "Check that everything Plenara needs is installed and configured, and say what breaks when it is not.",
    startUp: "optional",
    // "optional" matters here, because the command has to report a damaged configuration. As an
    // ordinary row, it would be stopped by the very problem that it looks for.
    load: async () => (await import("./maintenance/doctor.js")).doctor,
  },
  {
    path: "cursor-install",
    description: "Register Plenara's docs and memory MCP servers with Cursor",
    load: async () => (await import("./commands/cursor-install.js")).installForCursor,
  },
  {
    path: "worktrees",
    description:
      "Report session worktrees that can be reclaimed. Dry-run by default; --apply removes them. Never removes a " +
      "worktree holding uncommitted source, or one whose session may still resume.",
    options: [
      { flags: "--apply", description: "Actually remove the reclaimable worktrees." },
      {
        flags: "--inspect",
        description:
          "Report what each worktree carries and where it was branched from, instead of reclaiming. Read-only: use " +
          "it to decide what is safe to delete.",
      },
    ],
    // Nothing in this row rules out `--apply` together with `--inspect`, so the action has to
    // settle which of them counts.
    load: async () => (await import("./maintenance/worktrees.js")).worktreesCommand,
  },
  {
    path: "docs-prewarm",
    description: "Pre-warm documentation for projects' context7Keywords",
    options: [{ flags: "--slug <slug>", description: "Pre-warm only this project (default: all projects)" }],
    // Uses the configuration, so the action is wrapped: this call binds `config`, and the returned
    // function gets what commander passes. The options come first there only because the command
    // has no arguments. If one were added, they would become the second parameter.
    async load(config) {
      const { prewarmDocs } = await import("./commands/docs-prewarm.js");
      return (options) => prewarmDocs(config, options);
    },
  },
  {
    path: "brain-load",
    description: "Load the Brain: run one client's load now",
    arguments: [{ name: "<action>", description: "run" }],
    options: [
      { flags: "--client <slug>", description: "The client brain's slug", isRequired: true },
      { flags: "--trigger <trigger>", description: "schedule, catch-up or manual", default: "manual" },
    ],
    // Commander fills in "manual" when `--trigger` is missing, so the action gets a string either
    // way. It doesn't check the value, nor that the argument is `run`, so other words reach the
    // action as well.
    load: async () => (await import("./commands/brain-load.js")).runBrainLoadCommand,
  },
  ...ORGANIZATION_COMMANDS,
  {
    path: "keys",
    description: "Credentials this machine holds, for the Quellan migration",
    arguments: [{ name: "<action>", description: "export" }],
    options: [
      {
        flags: "--out <path>",
        description: "Where to write it (default: a dated file in your home directory)",
      },
      {
        flags: "--redacted",
        description: "Fingerprints instead of secrets — safe to share, shows which copies match",
      },
    ],
    // `export` is an argument and not part of the path, so `keys` needs no entry in `GROUPS`.
    load: async () => (await import("./identity/keys.js")).exportKeys,
  },
  {
    path: "quellan login",
    description:
      "Sign in through the browser, claim this machine's credentials, and keep the session in the macOS Keychain " +
      "or the Linux Secret Service",
    // The returned function has no parameters, so what commander passes is dropped and `signIn`
    // gets only the configuration.
    async load(config) {
      const { signIn } = await import("./identity/quellan.js");
      return () => signIn(config);
    },
  },
  {
    path: "quellan status",
    description: "Show whether the dev build holds a Quellan session",
    startUp: "none",
    // Shares a module with `quellan login` but gets no configuration. This command and `quellan
    // logout` therefore don't depend on the start-up that the login needs.
    load: async () => (await import("./identity/quellan.js")).showSignIn,
  },
  {
    path: "quellan logout",
    description: "Forget the dev build's Quellan session (claimed credentials stay in config.json)",
    startUp: "none",
    load: async () => (await import("./identity/quellan.js")).signOut,
  },
  {
    path: "read-document",
    description: "Print the text of a document from standard input (used by the server)",
    arguments: [{ name: "<kind>", description: "pdf or docx; word makes one" }],
    isHidden: true,
    startUp: "none",
    // The module belongs to the server, which is also the caller. The document itself comes
    // through standard input, so its kind is all that the command line carries.
    load: async () => (await import("../server/lib/documents/read-document.js")).readDocument,
  },
  {
    path: "join",
    description: "Pull down a project from the cloud and start working on it",
    arguments: [{ name: "<slug>", description: "Project slug in the cloud" }],
    options: [{ flags: "-p, --path <path>", description: "Local clone path (default: <cwd>/<slug>)" }],
    // The default for `--path` is only named in the help. Without the option the action gets
    // undefined and has to build the path itself, for example `/work/shop` for the slug `shop` in
    // `/work`.
    load: async () => (await import("./commands/join.js")).joinFromCloud,
  },
  {
    path: "migrate-to-cloud",
    description: "Push all local board data to the cloud (D1). Non-destructive — local data stays.",
    // This row offers no `--apply`, unlike `skerrow-sunset` and `skerrow-migrate`, so a user can't
    // ask for a dry run first.
    load: async () => (await import("./commands/migrate-to-cloud.js")).migrateToCloud,
  },
  {
    path: "skerrow-sunset",
    description:
      "Migrate every project's Skerrow knowledge into Voxbury and remove .skerrow. Dry run unless --apply.",
    options: [
      {
        flags: "--apply",
        description: "Actually migrate and remove. Without it, reports the plan and changes nothing.",
      },
      {
        flags: "--except <names>",
        description: "Comma-separated project names or slugs to leave completely alone.",
      },
    ],
    // `--except` isn't repeatable. It arrives as one string such as `shop,blog`, which the action
    // must split, and a second `--except` replaces the first.
    load: async () => (await import("./commands/skerrow-sunset.js")).sunsetSkerrow,
  },
  {
    path: "memory-sync-skerrow",
    description: "Sync .skerrow memory files to the cloud for a project",
    options: [{ flags: "--slug <slug>", description: "Project slug", isRequired: true }],
    // `--slug` is required here, whereas `docs-prewarm` takes a missing one to mean all projects.
    load: async () => (await import("./commands/memory-sync-skerrow.js")).syncSkerrowOfProject,
  },
  {
    path: "skerrow-migrate",
    description:
      "One-off: migrate every .skerrow directory's buglog/voxbury/memory-log knowledge into the cloud corpus. " +
      "Dry-run by default; --apply pushes for real. Read-only against .skerrow, never deletes anything.",
    options: [
      {
        flags: "--apply",
        description: "Actually push. Without this, only reports what would be sent.",
      },
      {
        flags: "--scan-root <path>",
        description: "Root walked recursively for .skerrow directories (default: ~/Sites)",
      },
      {
        flags: "--home-skerrow <path>",
        description: "Home-level .skerrow directory to include (default: ~/.skerrow)",
      },
      {
        flags: "--include-activity-log",
        description:
          "Also push memory.md rows classified as hook-generated file-touch telemetry (default: excluded, counted only)",
      },
    ],
    // The two default folders are only named in the help, so the action has to supply them. It
    // must also expand their `~` itself, because a shell does that only for paths that the user
    // types.
    load: async () => (await import("./commands/skerrow-migrate.js")).migrateSkerrow,
  },
  {
    path: "buglog-dedupe",
    description:
      "Run the bug log cleanup brain sync runs (auto-detected rows, empty module-load stubs, zz-livecheck- rows, " +
      "red-to-green stubs left empty for a day, duplicates) on .claude/buglog.json and .skerrow/buglog.json " +
      "(reports only unless --apply)",
    options: [
      {
        flags: "--repo <path>",
        description: "Path to the repo whose bug logs to clean",
        isRequired: true,
      },
      {
        flags: "--apply",
        description: "Rewrite the files. Without this, only reports what would change.",
      },
    ],
    // `--repo` has no fallback to the current folder. As `--apply` rewrites files, the user has to
    // name the repo that they are in.
    load: async () => (await import("./commands/buglog-dedupe.js")).dedupeBugLogs,
  },
  ...TOOL_SERVERS,
];
