/**
 * The rooms of the code, in the order that the documentation shows from left to right. A file imports from its own room
 * and from rooms earlier in the list. Rooms in the same inner list are neighbours and don't import each other. A file
 * belongs to the room with the longest matching path.
 */
export const SERVER_ROOMS = [
  ["common"],
  ["server/lib"],
  ["server/store"],
  ["server/agents"],
  ["server/focus", "server/cloud", "server/integrations", "server/cowork", "server/sites", "server/lab"],
  ["server/api"],
  ["server/http"],
  ["server/boot"],
  ["cli", "mcp", "desktop"],
];

/** Rooms within `server/agents`, also from left to right. */
export const GIT_ROOMS = [["server/agents/git"], ["server/agents/worktrees"], ["server/agents/merging"]];

export const PAGE_ROOMS = [
  ["common"],
  ["web-ui/kit"],
  ["web-ui/theme"],
  ["web-ui/shell"],
  [
    "web-ui/board",
    "web-ui/card",
    "web-ui/focus",
    "web-ui/brain",
    "web-ui/settings",
    "web-ui/cowork",
    "web-ui/sites",
    "web-ui/lab",
  ],
  ["web-ui/shell/app-root"],
  ["web-ui"],
];

/** The only import between neighbours that is allowed: the command table loads an MCP server when its command runs. */
export const LOADED_ON_DEMAND = [{ from: "cli", to: "mcp" }];

const STORES = ["server/store/", "server/boot/create-server-context"];
/** Files that only the listed importers may use. Other code would skip the steps that these importers take. */
export const KEPT_FOR = {
  // With a whole board, a caller could create, move and remove cards without the steps that must follow.
  "server/store/board/whole-board": ["server/agents/cards/"],
  "server/store/board/open-board-store": STORES,
  "server/store/board/cloud-board-client": STORES,
  "server/store/board/board-manager": [...STORES, "server/api/project/cloud/late-cards"],
  "server/boot/create-server-context": [
    "server/boot/boot-server",
    "cli/open-context",
    "mcp/tickets/run-card-mcp",
  ],
  // They load a large library, which only the process that reads documents needs. Other code must use `document-text`.
  "server/lib/documents/pdf-text": ["server/lib/documents/reader-thread"],
  "server/lib/documents/rules-on-page": ["server/lib/documents/pdf-text"],
  // Other code must use the functions in `server/integrations`. They send their requests through this module, which
  // rejects all that would send mail.
  "server/integrations/gmail/gmail-fetch": ["server/integrations/"],
  // Other code must use `withDesignRepo`, which locks the clone of the designs and brings it up to date, because
  // several tasks may use it at the same time.
  "server/sites/repo/design-clone": ["server/sites/repo/"],
};
