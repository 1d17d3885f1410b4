import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join, resolve } from "node:path";
import { COWORK_REPO_FOLDER } from "../../common/cowork/cowork-project.js";
import type { ProjectSlug } from "../../common/records/project.js";
import { assertPlainName } from "../lib/plain-name.js";
import { resourcePath } from "../lib/program.js";

export { getPkgVersion } from "../lib/program.js";

/** Reads the environment on each call, so that a process can choose the folder before it first uses a path. */
export function getDataDir(): string {
  return folderFromEnvironment("PLENARA_DATA_DIR", "ORVELLO_DATA_DIR") ?? join(homedir(), ".plenara");
}

export function getDefaultWorktreeDir(): string {
  return (
    folderFromEnvironment("PLENARA_WORKTREE_DIR", "ORVELLO_WORKTREE_DIR") ??
    join(homedir(), ".plenara", "worktrees")
  );
}

/** The worktrees of Focus sessions. The folder is next to that of the cards' worktrees. */
export const getFocusWorktreesDir = () => join(dirname(getDefaultWorktreeDir()), "focus-worktrees");

/**
 * Removed worktrees are moved here. Most of their files are deleted after a few days, but results that exist nowhere
 * else stay, so this isn't a trash that users may empty. The folder is among the other worktrees, so that it is on
 * their disk and a single rename moves them.
 */
export const getRemovedWorktreesDir = () => join(getDefaultWorktreeDir(), "finished");

/**
 * Returns the folder that one of these environment variables names. Null if none is set. An empty variable counts as
 * unset, because as a path it would mean the current folder.
 */
function folderFromEnvironment(...names: string[]): string | null {
  for (const name of names) {
    const value = process.env[name];
    if (value) return resolve(value);
  }
  return null;
}

const below = (...parts: string[]) => join(getDataDir(), ...parts);

export const getConfigPath = () => below("config.json");
/** The desktop application's log, the position of its window, and its browser's data. */
export const getDesktopLogPath = () => below("desktop.log");
export const getDesktopWindowPath = () => below("desktop-window.json");
export const getDesktopBrowserDir = () => below("desktop-browser");
/** The key of a sign-in session on Windows, encrypted for the user's account. */
export const getSessionKeyPath = (name: string) => below(`quellan-session-key-${assertPlainName(name)}.bin`);
export const getFoldersPath = () => below("folders.json");
/** Where removed worktrees are now, and what must be kept of them. */
export const getRemovedWorktreesPath = () => below("removed-worktrees.json");
/** The folders in which worktrees were created, each with its id. */
export const getWorktreesFoldersPath = () => below("worktrees-folders.json");
/** The repository for cards that work on requests from Cowork. */
export const getCoworkRepoDir = () => below(COWORK_REPO_FOLDER);
/** Designs are created in worktrees of this repository. */
export const getDesignDnaRepoDir = () => below("design-dna-repo");
/** Example files for designs, one folder per upload. */
export const getDesignUploadsDir = () => below("design-uploads");
/** The input of chips, one folder per run. */
export const getChipRunsDir = () => below("chip-runs");
/** Identifies the cards that agents have requested, so that a repeated request doesn't create them twice. */
export const getAgentDedupeKeysPath = () => below("agent-wishes.json");
/** The cards whose agents are being started. */
export const getOpenStartsPath = () => below("open-starts.json");
/** The chips that this machine is creating a preview for. */
export const getPreviewClaimsPath = () => below("preview-claims.json");
/** Documents that couldn't be created in the user's Google Drive. */
export const getDocumentExportsDir = () => below("gdoc-exports");
/** The browser profile and the last lists of the user's Google Ads accounts. */
export const getAdsDir = () => below("ads");
/** The organization's logo and e-mail template. */
export const getBrandDir = () => below("brand");
export const getCoworkerSkillsDir = () => below("coworker-skills");
export const getMarketingPlanSkillsDir = () => below("marketing-plan-skills");
/** The look of every presentation that was created on this machine, so that the next one looks different. */
export const getPresentationLooksPath = () => below("coworker", "presentation-dna.json");
export const getClaudeUpdateCachePath = () => below("claude-update-cache.json");
export const getClaudeUpdatePrefsPath = () => below("claude-update-prefs.json");
/** Lines that Plenara typed into agents. The team's memory must not mistake them for a user's statements. */
export const getTypedLinesPath = () => below("typed-lines.json");
/** Requests to the team cloud to create something. Each is kept until the cloud has answered. */
export const getAskedToMakePath = () => below("asked-to-make.json");
export const getAccountUsagePath = () => below("account-usage.json");
export const getPublishHistoryPath = () => below("publish-history.json");
/** The publish history of another organization that this machine has worked for. */
export const getOtherPublishHistoryPath = (name: string) =>
  below(`publish-history-${encodeURIComponent(name)}.json`);
export const getShowcaseAliasesPath = () => below("showcase-aliases.json");
export const getShowcaseHiddenPath = () => below("showcase-hidden.json");
/** This machine's copy of the repository in which the organization keeps its designs. */
export const getDesignRepoDir = () => below("dna-git");
/** The copy of the design repository of another organization that this machine has worked for. */
export const getOtherDesignRepoDir = (name: string) => below(`dna-git-${name}`);
/** The layouts of the organization's designs, so that the next design looks different. */
export const getLayoutHistoryDir = () => below("dna-history");
export const getStudioDataDir = () => below("studio");
export const getStudioPublishesPath = () => below("studio-publishes.json");
export const getStudioDeploysPath = () => below("studio-deploys.json");
/** Temporary files of client websites that are being published, one folder per run. */
export const getDeployScratchDir = () => below("deploy-scratch");
/** The WordPress sites of a machine whose team has no shared list. */
export const getWordpressSitesPath = () => below("sites.json");
/** The repository for cards that deploy designs to WordPress. */
export const getWordpressDeploysRepoDir = () => below("wordpress-deploys-repo");
/** The credentials with which agents log in to clients' WordPress sites, one file per card. */
export const getDeployCredentialsDir = () => below("wp-deploy-creds");

export const getSkerrowMigrationPath = () => below("skerrow-migration.json");
export const getSkerrowBackupDir = (slug: ProjectSlug, time: string) =>
  below("skerrow-removal-backups", `${assertPlainName(slug, "project")}-${assertPlainName(time, "time")}`);

/** Agents that read texts from outside run in this folder. It stays empty, so they find no settings or files there. */
export const getShutInDir = () => below("reading-room");

/** Tools from the npm registry are started here, so that no repository can decide what runs. */
export const getNpxDir = () => below("npx");

/**
 * Contains this program's own command. The command can't be directly in the data directory, because no file there may
 * be executable.
 */
export const getOwnCommandDir = () => below("bin");

export const getProjectsDir = () => below("projects");
export const getProjectDir = (slug: ProjectSlug) => below("projects", assertPlainName(slug, "project"));
export const getProjectMetaPath = (slug: ProjectSlug) => join(getProjectDir(slug), "meta.json");
export const getScopeSuggestionsPath = (slug: ProjectSlug) =>
  join(getProjectDir(slug), "sow-suggestions.json");
export const getSkerrowSyncPath = (slug: ProjectSlug) => join(getProjectDir(slug), "skerrow-sync.json");
export const getProjectBoardPath = (slug: ProjectSlug) => join(getProjectDir(slug), "board.json");
/**
 * Notices about agents that were stopped because the team deleted their card, or whose card a colleague has started as
 * well. They stay until the user has read them.
 */
export const getEndedAgentsPath = (slug: ProjectSlug) => join(getProjectDir(slug), "ended-agents.json");
/** A shared board as last read from the team cloud. */
export const getLastBoardPath = (slug: ProjectSlug) => join(getProjectDir(slug), "cloud-board.json");
/** Clients' reviews that this machine has started to create cards for. */
export const getFeedbackClaimsPath = (slug: ProjectSlug) => join(getProjectDir(slug), "feedback-claims.json");
export const getProjectSessionsPath = (slug: ProjectSlug) => join(getProjectDir(slug), "sessions.json");
export const getCardAssetsDir = (slug: ProjectSlug, cardId: string) =>
  join(getProjectDir(slug), "card-assets", assertPlainName(cardId, "card id"));
export const getEmailAttachmentsDir = (slug: ProjectSlug, threadId: string) =>
  join(getProjectDir(slug), "email-attachments", assertPlainName(threadId, "thread"));
export const getCardTimesPath = (slug: ProjectSlug) => join(getProjectDir(slug), "card-times.json");
export const getMarrowbyNoticesDir = (slug: ProjectSlug) => join(getProjectDir(slug), "marrowby-notices");
export const getProjectSeoDecisionsPath = (slug: ProjectSlug) =>
  join(getProjectDir(slug), "seo-decisions.json");
export const getPreviewCounterPath = (slug: ProjectSlug) => join(getProjectDir(slug), "preview-meta.json");
export const getProjectSeoMapPath = (slug: ProjectSlug) => join(getProjectDir(slug), "seo-redirect-map.json");

/** The last version of a repository's memory that was the same in a workspace and in the team cloud. */
const brainBase = (...parts: string[]) => below("brain-base", ...parts);
const workspaceName = (workspace: string) =>
  `ws-${createHash("sha256").update(resolve(workspace)).digest("hex").slice(0, 12)}`;
/**
 * The folder in `brain-base` for one project. Earlier versions kept the memory's files directly in it, for all
 * workspaces together.
 */
export const getSharedBrainBaseDir = (slug: ProjectSlug) => brainBase(assertPlainName(slug, "project"));
export const getBrainBaseDir = (slug: ProjectSlug, workspace: string) =>
  join(getSharedBrainBaseDir(slug), workspaceName(workspace));
/** The address of the cloud that the project's memory is from. */
export const getBrainBaseCloudPath = (slug: ProjectSlug) => join(getSharedBrainBaseDir(slug), ".cloud");
export const getHarnessPushedVersionPath = (slug: ProjectSlug) =>
  join(getSharedBrainBaseDir(slug), ".harness-pushed-version");
export const getSyncWrittenRoot = () => brainBase("sync-written");
/** The files that the memory sync itself wrote into a workspace. */
export const getSyncWrittenDir = (workspace: string) => join(getSyncWrittenRoot(), workspaceName(workspace));
/** Lists of the files that Plenara has put into the folders of cards, one list per folder. */
export const getPlacedFilesDir = () => below("placed-files");
export const getPlacedFilesPath = (workspace: string) =>
  join(getPlacedFilesDir(), `${workspaceName(workspace)}.json`);
/** How far the worktrees of earlier versions have been checked. Those versions kept no lists of placed files. */
export const getOlderWorktreesPath = () => below("older-worktrees.json");
export const getBrainSyncLogPath = () => below("logs", "brain-sync.jsonl");

export function assertFocusSessionId(id: string): string {
  if (!/^[A-Za-z0-9-]{1,64}$/.test(id)) throw new Error("Invalid session id");
  return id;
}

export const getFocusDir = () => below("focus", "sessions");
/** The formatters in working folders that the user has allowed to run, by path and content. */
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

/** Slugs of client brains and of their projects are from the team cloud, so check them. */
function assertBrainSlug(slug: ProjectSlug, what: string): string {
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

/** What ships with Plenara. A path from an environment variable is used without a check. */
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
