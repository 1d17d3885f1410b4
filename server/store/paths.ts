import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join, resolve } from "node:path";
import { COWORK_REPO_FOLDER } from "../../common/cowork/cowork-project.js";
import { assertPlainName } from "../lib/plain-name.js";
import { resourcePath } from "../lib/program.js";

export { getPkgVersion } from "../lib/program.js";

/** Read anew on each call, so that a process may choose the place before it first uses a path. */
export function getDataDir(): string {
  return folderFromEnvironment("PLENARA_DATA_DIR", "ORVELLO_DATA_DIR") ?? join(homedir(), ".plenara");
}

export function getDefaultWorktreeDir(): string {
  return (
    folderFromEnvironment("PLENARA_WORKTREE_DIR", "ORVELLO_WORKTREE_DIR") ??
    join(homedir(), ".plenara", "worktrees")
  );
}

/** The worktrees of sessions in Focus lie beside those of cards. */
export const getFocusWorktreesDir = () => join(dirname(getDefaultWorktreeDir()), "focus-worktrees");

/**
 * Removed worktrees wait here to be deleted, and their results stay for good: nobody may take the folder for a bin. It is among the
 * other worktrees, so on their disk, and one rename moves them.
 */
export const getRemovedWorktreesDir = () => join(getDefaultWorktreeDir(), "finished");

/** An empty variable counts as unset: read as a path it would mean the current folder. */
function folderFromEnvironment(...names: string[]): string | null {
  for (const name of names) {
    const value = process.env[name];
    if (value) return resolve(value);
  }
  return null;
}

const below = (...parts: string[]) => join(getDataDir(), ...parts);

export const getConfigPath = () => below("config.json");
/** The desktop application's log, where its window was left, and what its browser keeps. */
export const getDesktopLogPath = () => below("desktop.log");
export const getDesktopWindowPath = () => below("desktop-window.json");
export const getDesktopBrowserDir = () => below("desktop-browser");
/** The key of a sign-in session on Windows, encrypted for the user's account. */
export const getSessionKeyPath = (name: string) => below(`quellan-session-key-${assertPlainName(name)}.bin`);
export const getFoldersPath = () => below("folders.json");
/** What was in worktrees that are gone, and where they are now. */
export const getRemovedWorktreesPath = () => below("removed-worktrees.json");
/** The folders in which worktrees were made, each with its id. */
export const getWorktreesFoldersPath = () => below("worktrees-folders.json");
/** The repository of the cards that carry out what Cowork asks for. */
export const getCoworkRepoDir = () => below(COWORK_REPO_FOLDER);
/** The repository in whose worktrees designs are made. */
export const getDesignDnaRepoDir = () => below("design-dna-repo");
/** Files that designs are to follow, a folder for each upload. */
export const getDesignUploadsDir = () => below("design-uploads");
/** The input of chips, a folder for each run. */
export const getChipRunsDir = () => below("chip-runs");
/** What agents have asked for and may have got already. */
export const getAgentWishesPath = () => below("agent-wishes.json");
/** The cards whose agents are on their way. */
export const getOpenStartsPath = () => below("open-starts.json");
/** The chips whose preview this machine is making. */
export const getPreviewClaimsPath = () => below("preview-claims.json");
/** Documents that stand in for ones that could not be made in the user's Google Drive. */
export const getDocumentExportsDir = () => below("gdoc-exports");
/** What was last read of the user's Google Ads accounts, and what the agents there are given. */
export const getAdsDir = () => below("ads");
/** Logo and e-mail template of the organization. */
export const getBrandDir = () => below("brand");
export const getCoworkerSkillsDir = () => below("coworker-skills");
export const getMarketingPlanSkillsDir = () => below("marketing-plan-skills");
/** The look of every presentation that was built here. */
export const getPresentationLooksPath = () => below("coworker", "presentation-dna.json");
export const getClaudeUpdateCachePath = () => below("claude-update-cache.json");
export const getClaudeUpdatePrefsPath = () => below("claude-update-prefs.json");
/** What the team's memory must not take for somebody's words. */
export const getTypedLinesPath = () => below("typed-lines.json");
/** What the team cloud was asked to make, until it has answered. */
export const getAskedToMakePath = () => below("asked-to-make.json");
export const getAccountUsagePath = () => below("account-usage.json");
export const getPublishHistoryPath = () => below("publish-history.json");
/** The same of another organization that this machine has worked for. */
export const getOtherPublishHistoryPath = (name: string) =>
  below(`publish-history-${encodeURIComponent(name)}.json`);
export const getShowcaseAliasesPath = () => below("showcase-aliases.json");
export const getShowcaseHiddenPath = () => below("showcase-hidden.json");
/** This machine's copy of the repository in which the organization keeps its designs. */
export const getDesignRepoDir = () => below("dna-git");
/** The same of another organization that this machine has worked for. */
export const getOtherDesignRepoDir = (name: string) => below(`dna-git-${name}`);
/** What all of those designs look like, so that the next one is different. */
export const getLayoutHistoryDir = () => below("dna-history");
export const getStudioDataDir = () => below("studio");
export const getStudioPublishesPath = () => below("studio-publishes.json");
export const getStudioDeploysPath = () => below("studio-deploys.json");
/** What client websites on their way live have on this machine, a folder for each run. */
export const getDeployScratchDir = () => below("deploy-scratch");
/** The WordPress sites of a machine whose team shares no list of them. */
export const getWordpressSitesPath = () => below("sites.json");
/** The repository of the cards that bring designs to WordPress. */
export const getWordpressDeploysRepoDir = () => below("wordpress-deploys-repo");
/** What those cards' agents log in with, a file for each. */
export const getDeployCredentialsDir = () => below("wp-deploy-creds");

export const getSkerrowMigrationPath = () => below("skerrow-migration.json");
export const getSkerrowBackupDir = (slug: string, time: string) =>
  below("skerrow-removal-backups", `${assertPlainName(slug, "project")}-${assertPlainName(time, "time")}`);

/** Stays empty: agents that read texts from outside run here, where no settings or files wait for them. */
export const getShutInDir = () => below("reading-room");

/** Tools of the npm registry start from here, where no repository says what they are. */
export const getNpxDir = () => below("npx");

/** Holds the program itself under its name. A file directly in the data directory could not be run. */
export const getOwnCommandDir = () => below("bin");

export const getProjectsDir = () => below("projects");
export const getProjectDir = (slug: string) => below("projects", assertPlainName(slug, "project"));
export const getProjectMetaPath = (slug: string) => join(getProjectDir(slug), "meta.json");
export const getScopeSuggestionsPath = (slug: string) => join(getProjectDir(slug), "sow-suggestions.json");
export const getSkerrowSyncPath = (slug: string) => join(getProjectDir(slug), "skerrow-sync.json");
export const getProjectBoardPath = (slug: string) => join(getProjectDir(slug), "board.json");
/** Agents whose card the team has deleted, until their user has read it. */
export const getEndedAgentsPath = (slug: string) => join(getProjectDir(slug), "ended-agents.json");
/** A shared board as it was last read. */
export const getLastBoardPath = (slug: string) => join(getProjectDir(slug), "cloud-board.json");
/** Clients' reviews of which this machine has begun to make cards. */
export const getFeedbackClaimsPath = (slug: string) => join(getProjectDir(slug), "feedback-claims.json");
export const getProjectSessionsPath = (slug: string) => join(getProjectDir(slug), "sessions.json");
export const getCardAssetsDir = (slug: string, cardId: string) =>
  join(getProjectDir(slug), "card-assets", assertPlainName(cardId, "card id"));
export const getEmailAttachmentsDir = (slug: string, threadId: string) =>
  join(getProjectDir(slug), "email-attachments", assertPlainName(threadId, "thread"));
export const getCardTimesPath = (slug: string) => join(getProjectDir(slug), "card-times.json");
export const getMarrowbyNoticesDir = (slug: string) => join(getProjectDir(slug), "marrowby-notices");
export const getProjectSeoDecisionsPath = (slug: string) => join(getProjectDir(slug), "seo-decisions.json");
export const getPreviewCounterPath = (slug: string) => join(getProjectDir(slug), "preview-meta.json");
export const getProjectSeoMapPath = (slug: string) => join(getProjectDir(slug), "seo-redirect-map.json");

/** The memory of a repository as each workspace last had it in common with the team cloud. */
const brainBase = (...parts: string[]) => below("brain-base", ...parts);
const workspaceName = (workspace: string) =>
  `ws-${createHash("sha256").update(resolve(workspace)).digest("hex").slice(0, 12)}`;
/** Where the texts lay while all workspaces of a project still shared them. */
export const getSharedBrainBaseDir = (slug: string) => brainBase(assertPlainName(slug, "project"));
export const getBrainBaseDir = (slug: string, workspace: string) =>
  join(getSharedBrainBaseDir(slug), workspaceName(workspace));
/** The address of the cloud that those texts came from. */
export const getBrainBaseCloudPath = (slug: string) => join(getSharedBrainBaseDir(slug), ".cloud");
export const getHarnessPushedVersionPath = (slug: string) =>
  join(getSharedBrainBaseDir(slug), ".harness-pushed-version");
export const getSyncWrittenRoot = () => brainBase("sync-written");
/** What the memory sync itself wrote into a workspace. */
export const getSyncWrittenDir = (workspace: string) => join(getSyncWrittenRoot(), workspaceName(workspace));
/** What the program has put into the folders of cards, a file for each. */
export const getPlacedFilesDir = () => below("placed-files");
export const getPlacedFilesPath = (workspace: string) =>
  join(getPlacedFilesDir(), `${workspaceName(workspace)}.json`);
/** Says how far the worktrees of earlier versions were gone through, which noted nothing of that. */
export const getOlderWorktreesPath = () => below("older-worktrees.json");
export const getBrainSyncLogPath = () => below("logs", "brain-sync.jsonl");

export function assertFocusSessionId(id: string): string {
  if (!/^[A-Za-z0-9-]{1,64}$/.test(id)) throw new Error("Invalid session id");
  return id;
}

export const getFocusDir = () => below("focus", "sessions");
/** The programs of working folders that may format their files, by path and content. */
export const getFormatterTrustPath = () => below("focus", "formatter-trust.json");
export const getFocusSessionDir = (id: string) => join(getFocusDir(), assertFocusSessionId(id));
export const getFocusSessionPath = (id: string) => join(getFocusSessionDir(id), "session.json");
export const getFocusAssetsDir = (id: string) => join(getFocusSessionDir(id), "assets");
export const getFocusChildrenDir = (id: string) => join(getFocusSessionDir(id), "children");
export const getFocusLocalChatPath = (id: string) => join(getFocusSessionDir(id), "local-chat.json");
export const getFocusMcpConfigPath = (id: string) =>
  below("mcp-overrides", `__focus__${assertFocusSessionId(id)}.json`);

export const getBlueprintsDir = () => below("blueprints");
export const getBlueprintPath = (id: string) =>
  join(getBlueprintsDir(), `${assertPlainName(id, "blueprint id")}.json`);
export const getBlueprintImageTmpDir = (id: string) =>
  join(getBlueprintsDir(), "tmp-images", assertPlainName(id, "blueprint id"));

/** Slugs of client brains, and of projects in them, come from the team cloud. */
function assertBrainSlug(slug: string, what: string): string {
  if (!/^[a-z0-9-]{1,64}$/.test(slug)) throw new Error(`Invalid ${what} slug: ${slug}`);
  return slug;
}

export const getBrainLoadDir = () => below("brain-load");
export type BrainLoadFile =
  "config.json" | "watermarks.json" | "retries.json" | "items.jsonl" | "unfinished.json" | "log-sent.json";
export const getBrainLoadPath = (client: string, file: BrainLoadFile) =>
  join(getBrainLoadDir(), assertBrainSlug(client, "client"), file);
export const getBrainScanPath = (project: string) =>
  below("brain", "scan", `${assertBrainSlug(project, "project")}.jsonl`);

export const getInboxTriagePath = (provider: string) =>
  below("inbox", `${assertPlainName(provider, "mail provider")}-triage.json`);
export const getMatchLogPath = () => below("inbox", "match-log.jsonl");
export const getGoogleCredentialsPath = () => below("google", "credentials.json");

/** What ships with the app; a set variable is taken as it is, without a look. */
export const getBundledSkillsDir = () => process.env.PLENARA_HARNESS_DIR || resourcePath("harness/skills");
export const getBundledHarnessRepoDir = () => process.env.PLENARA_HARNESS_DIR || resourcePath("harness/repo");
export const getBundledStudioDir = () => process.env.PLENARA_STUDIO_DIR || resourcePath("studio");
export const getVendoredSkillsDir = () => resourcePath("vendored-skills");
export const getBundledCursorWrapper = () => resourcePath("cursor/plenara-memory.sh");

export function getBundledEmailDir(): string {
  const harness = process.env.PLENARA_HARNESS_DIR;
  return harness ? join(dirname(harness), "email") : resourcePath("harness/email");
}

export const getChipPackagesDir = () => resourcePath("chips");

export interface HarnessVersion {
  tag: string | null;
  commit: string;
  syncedAt: string;
  skillCount: number;
}

export function getBundledHarnessVersion(): HarnessVersion | null {
  const stamp = readStamp(join(getBundledSkillsDir(), ".harness-version"));
  if (typeof stamp?.commit !== "string" || typeof stamp.skillCount !== "number") return null;
  return {
    tag: textOr(stamp.tag, null),
    commit: stamp.commit,
    syncedAt: textOr(stamp.syncedAt, ""),
    skillCount: stamp.skillCount,
  };
}

export interface StudioVersion {
  commit: string | null;
  tag: string | null;
  dirty: string[];
  bundledAt: string;
  files: number;
}

export function getBundledStudioVersion(folder = getBundledStudioDir()): StudioVersion | null {
  const stamp = readStamp(join(folder, ".studio-version"));
  if (typeof stamp?.files !== "number") return null;
  const dirty: unknown[] = Array.isArray(stamp.dirty) ? stamp.dirty : [];
  return {
    commit: textOr(stamp.commit, null),
    tag: textOr(stamp.tag, null),
    dirty: dirty.filter((path) => typeof path === "string"),
    bundledAt: textOr(stamp.bundledAt, ""),
    files: stamp.files,
  };
}

function textOr<T>(value: unknown, otherwise: T): string | T {
  return typeof value === "string" ? value : otherwise;
}

function readStamp(path: string): Record<string, unknown> | null {
  try {
    return JSON.parse(readFileSync(path, "utf8"));
  } catch {
    return null;
  }
}
