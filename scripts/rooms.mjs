/**
 * The rooms of the house, from left to right. A file imports from its own room and from rooms to its left.
 * Rooms that share a line are neighbours and don't import each other. The longest path that fits names the room.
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

/** The one way across between neighbours: a row of the command table loads an MCP server when it runs. */
export const LOADED_ON_DEMAND = [{ from: "cli", to: "mcp" }];

const STORES = ["server/store/", "server/boot/create-server-context"];
/** Files that only the named ones may import, since whoever passes by them would leave out what they do. */
export const KEPT_FOR = {
  // Whoever has a whole board can make, move and remove cards without what follows from that.
  "server/store/board/whole-board": ["server/agents/cards/"],
  "server/store/board/open-board-store": STORES,
  "server/store/board/cloud-board-client": STORES,
  "server/store/board/board-manager": [...STORES, "server/api/project/cloud/late-cards"],
  "server/boot/create-server-context": [
    "server/boot/boot-server",
    "cli/open-context",
    "mcp/tickets/run-card-mcp",
  ],
  // Refuses every address that would send mail.
  "server/integrations/gmail/gmail-fetch": ["server/integrations/"],
  // Others work in the clone of the designs at the same time: `withDesignRepo` gives it up to date and alone.
  "server/sites/repo/design-clone": ["server/sites/repo/"],
};
