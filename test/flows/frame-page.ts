/*
 * Serves the built page with a faked server, so that a test states just the answers it cares
 * about. Each procedure's name leads to a function that computes its answer from the input, and
 * `serveFrame` lays a test's functions over the defaults. The defaults describe two projects
 * without cards or sessions, and an agent program that is installed, signed in and up to date.
 */
import { type ProcedureAnswer, type ServedPage, servePage } from "../bench/index.js";

/** Projects as the server lists them. */
export const frameProjects = [
  { id: "a000000000000001", slug: "site", name: "Site", repoPath: "/home/ann/site" },
  { id: "a000000000000002", slug: "shop-2", name: "Shop", repoPath: "/home/ann/shop" },
];

const nobody = {
  name: "",
  role: "member",
  isAdmin: false,
  canPlatformChips: false,
  departments: [],
  mainDepartment: null,
  isPlatform: null,
  picture: null,
  color: null,
  quellanSub: null,
  canDeploySites: false,
};

/** The answers that the frame always needs, as from a server on which nothing is set up. */
const answers: Record<string, ProcedureAnswer> = {
  "project.list": () => frameProjects,
  "project.damaged": () => [],
  "project.listFolders": () => [],
  "project.stats": () => ({}),
  "project.releaseVersions": () => ({}),
  "project.cloudWhoami": () => nobody,
  "project.cloudMembers": () => [],
  "project.activeSessions": () => [],
  "project.globalInbox": () => [],
  "project.cloudGlobalInbox": () => ({ projects: [], cards: [] }),
  "project.get": (input) => frameProjects.find(({ id }) => id === slugOf(input)),
  "project.branches": () => ({
    current: "main",
    checkedOut: "main",
    branches: [{ name: "main", isRemote: false }],
  }),
  "project.gitStatus": () => ({
    shape: "single",
    branch: "main",
    isSentUp: null,
    changedFiles: 0,
    insertions: 0,
    deletions: 0,
  }),
  "project.skerrowStatus": () => ({ installed: false }),
  "session.list": () => ({}),
  "board.getCards": () => [],
  "config.get": () => ({ editor: { keymap: "default" }, mintedTokens: { brain: true } }),
  "config.version": () => ({ version: "1.0.0" }),
  "connections.gates": () => ({ gates: {} }),
  "dependencies.recheck": () => ({ ok: true }),
  "dependencies.status": () => ({ pending: false, problems: [], newlyMissing: [], installable: [] }),
  "account.usage": () => null,
  "claudeSetup.status": () => ({ installed: true, loggedIn: true }),
  "claudeUpdate.status": () => ({ updateAvailable: false, isDismissed: false, autoCheckEnabled: true }),
  "capabilities.features": () => ({ features: [] }),
  "organizations.list": () => ({ organizations: [], active: null, available: false }),
  "memory.pending": () => ({ pending: [] }),
  "coworker.listItems": () => [],
  "inbox.unreadCount": () => 0,
  "review.inbox": () => [],
  "studio.editorBase": () => ({ base: null, source: null }),
  "teamwork.getMe": () => null,
};

/**
 * Serves the built page with answers to everything that its frame requests. Tests replace those that matter to them.
 */
export function serveFrame(changed: Record<string, ProcedureAnswer> = {}): Promise<ServedPage> {
  // A test that replaces "coworker.listItems" gets the same answer for "coworker.listItemStates",
  // so the two can't disagree by accident. As `changed` is spread last, a test can still give the
  // states an answer of their own. Without either, both are empty lists.
  const { "coworker.listItems": items = () => [] } = changed;
  return servePage({ ...answers, "coworker.listItemStates": items, ...changed });
}

/**
 * Gives undefined for input that is no object or has no slug. The check for null is needed because
 * its `typeof` is "object" too, and `Reflect.get` throws on it.
 */
function slugOf(input: unknown): unknown {
  return typeof input === "object" && input !== null ? Reflect.get(input, "slug") : undefined;
}
