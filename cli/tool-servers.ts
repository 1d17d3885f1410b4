/*
 * Holds the command table's rows for MCP servers that talk over stdio. A row describes the command
 * line, and its `load` imports the server's module and returns the function that runs it.
 * Configuration, where a server needs it, goes to `load`, while the parsed options go to the
 * returned function.
 */
import type { CommandRow } from "./command-table.js";

/** The MCP servers that agents start. */
export const TOOL_SERVERS: readonly CommandRow[] = [
  {
    path: "board-mcp",
    description:
      "Run the board MCP stdio server for one session (used by spawned sessions): read cards, add cards, start and " +
      "complete those",
    options: [
      {
        flags: "--url <url>",
        description: "This Plenara server, as http://127.0.0.1:<port>",
        isRequired: true,
      },
      { flags: "--slug <slug>", description: "Project slug", isRequired: true },
      { flags: "--session <id>", description: "The session the card limit counts for", isRequired: true },
      { flags: "--card <cardId>", description: "The session's own card" },
    ],
    isService: true,
    startUp: "optional",
    // The import runs only when `load` is called, so reading this table doesn't pull in the
    // server. The function is returned as it is and must therefore accept the options under the
    // names that the flags give them.
    load: async () => (await import("../mcp/board/run-board-mcp.js")).runBoardMcp,
  },
  {
    path: "studio-mcp",
    description: "Run the studio MCP stdio server for one session: generate assets into its workspace",
    options: [
      {
        flags: "--url <url>",
        description: "This Plenara server, as http://127.0.0.1:<port>",
        isRequired: true,
      },
      {
        flags: "--worktree <path>",
        description: "The session's workspace; generated files are written inside it",
        isRequired: true,
      },
    ],
    isService: true,
    startUp: "optional",
    // Returns the server's function unwrapped, so its parameter has to match the options of this
    // row.
    load: async () => (await import("../mcp/studio/run-studio-mcp.js")).runStudioMcp,
  },
  {
    path: "marketing-tools-mcp",
    description: "Run the marketing tools MCP stdio server for a chip run",
    isService: true,
    isHidden: true,
    takesAnything: true,
    startUp: "none",
    // This row declares no options and sets `takesAnything`, so the function gets whatever its
    // caller passes on, without any adapting here.
    load: async () => (await import("../mcp/marketing/server.js")).runMarketingToolsMcp,
  },
  {
    path: "memory-mcp",
    description: "Run the local memory MCP stdio proxy for a project (used by spawned sessions)",
    options: [
      { flags: "--slug <slug>", description: "Project slug" },
      { flags: "--folder <path>", description: "Instead of the slug: a folder of the project" },
      {
        flags: "--no-scope",
        description: "Leave out the scope tools (scope_item, scope_check); for agents that are not Claude",
      },
    ],
    isHidden: true,
    // Keeps `config` for the inner function, which gets the options later. `scope` is split off
    // because it doesn't help to find the project: `memoryProject` receives the rest, such as the
    // slug or the folder. If it returns null, the command ends without starting a server.
    async load(config) {
      const { memoryProject } = await import("./memory-project.js");
      const { runMemoryMcp } = await import("../mcp/memory/run-memory-mcp.js");
      return async ({ scope, ...location }) => {
        const slug = await memoryProject(location);
        if (slug !== null) await runMemoryMcp(config, { slug, scope });
      };
    },
  },
  {
    path: "marrowby-card-mcp",
    description:
      "Run the MCP stdio server with which a card's agent names its ticket and proposes its time entry",
    options: [
      { flags: "--slug <slug>", description: "Project slug", isRequired: true },
      { flags: "--task-id <taskId>", description: "Card id", isRequired: true },
    ],
    isService: true,
    isHidden: true,
    // Turns the named options into positional arguments. Both are texts, so swapping slug and card
    // id would not be caught by the compiler.
    async load(config) {
      const { runMarrowbyCardMcp } = await import("../mcp/tickets/run-card-mcp.js");
      return ({ slug, taskId }) => runMarrowbyCardMcp(slug, taskId, config);
    },
  },
  {
    path: "marrowby-mcp",
    description: "Run the MCP stdio proxy for Marrowby's own tools (used by spawned sessions)",
    options: [
      {
        flags: "--url <url>",
        description: "Marrowby's MCP endpoint, as <Marrowby address>/mcp",
        isRequired: true,
      },
    ],
    isService: true,
    isHidden: true,
    // Takes no configuration, because the proxy is given nothing but the address from `--url`.
    async load() {
      const { runMarrowbyMcp } = await import("../mcp/tickets/run-proxy.js");
      return ({ url }) => runMarrowbyMcp(url);
    },
  },
  {
    path: "gmail-draft-mcp",
    description: "Run the Gmail drafts MCP server (stdio); it saves drafts and can't send",
    isHidden: true,
    // The inner function ignores options, since the row declares none. The server works from the
    // configuration alone.
    async load(config) {
      const { runGmailDraftMcp } = await import("../mcp/gmail/run-gmail-draft-mcp.js");
      return () => runGmailDraftMcp(config);
    },
  },
  {
    path: "docs-mcp",
    description: "Run the docs documentation MCP server (stdio)",
    // Like the Gmail row, this one needs only the configuration, but it isn't hidden.
    async load(config) {
      const { runDocsMcp } = await import("../mcp/docs/run-docs-mcp.js");
      return () => runDocsMcp(config);
    },
  },
];
