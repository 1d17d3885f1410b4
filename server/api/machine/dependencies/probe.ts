import { existsSync } from "node:fs";
import { readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { resetClaudeBinCache } from "../../../agents/agent/agent-binary.js";
import { type AgentRun, runClaude } from "../../../agents/agent/agent-run.js";
import { isAuthorKnown } from "../../../agents/completion/author-name.js";
import { claudeConfigDir } from "../../../lib/claude-config-dir.js";
import { isGhSignedIn } from "../../../lib/process/repo-tools.js";
import { resolvePython } from "../../../lib/process/resolve-python.js";
import { withHome } from "../../../lib/typed-folder.js";
import { FILE } from "../../../store/cloud/answer-shapes.js";
import { askCloud } from "../../../store/cloud/ask-cloud.js";
import { ensureDir } from "../../../store/json-file.js";
import { getDataDir } from "../../../store/paths.js";
import { hasBundledHarness } from "../harness/bundle.js";
import { findGitBash } from "../harness/git-bash.js";
import { readHarnessError, readInstalledStamp } from "../harness/home.js";
import { REQUIRED_MCPS } from "../harness/mcps.js";
import type { PackageManager } from "./install-commands.js";
import { askVersions, findTool, type Search, type ToolVersions } from "./tools.js";

export interface DependencyCheckInput {
  showcaseEnabled?: boolean;
  /** The address of the team cloud. */
  cloudUrl?: string;
  cloudApiToken?: string;
  rirorazServerPath?: string;
  /** Whether the user wants the team's harness. Defaults to yes. */
  teamHarnessSetup?: boolean;
  platform?: NodeJS.Platform;
  /** Defaults to the data directory. */
  stateDir?: string;
  search?: Search;
}

/**
 * Facts about this machine. What couldn't be checked counts as missing, except the sign-in to GitHub, the user's name
 * in git and MCP servers that don't answer.
 */
export interface DependencyProbe {
  platform: NodeJS.Platform;
  packageManager: PackageManager | null;
  tmux: boolean;
  gh: boolean;
  claudeCli: boolean;
  git: boolean;
  /** Whether git knows the user's name. */
  gitAuthor: boolean;
  node: boolean;
  npx: boolean;
  python3: boolean;
  /** Only checked on macOS. */
  brew: boolean;
  /** Only checked on Windows, like `jq` and `staleNpxMcps`. */
  gitBash: boolean;
  jq: boolean;
  /** MCP servers that are registered in a way that Windows can't start. */
  staleNpxMcps: string[];
  /** Whether this build contains the team's harness. */
  harnessBundled: boolean;
  harnessInstalled: boolean;
  harnessOptedOut: boolean;
  harnessError?: string;
  ghAuthed: boolean;
  showcaseEnabled: boolean;
  chromeDevtoolsMcp: boolean;
  rirorazMcp: boolean;
  /** Whether a team cloud is set up, even if it doesn't answer. */
  hasCloud: boolean;
  brainReachable: boolean;
  stateDirWritable: boolean;
  versions: ToolVersions;
}

const GH_LIMIT_MS = 5_000;
const CLOUD_LIMIT_MS = 8_000;
const MCP_LIMIT_MS = 15_000;

const TOOLS = ["tmux", "gh", "claude", "git", "node", "npx"];
/** Texts in the team's instructions, to recognise them if they were installed by hand. */
const TEAM_INSTRUCTIONS = /Kelvaro harness|Engineering Partner Configuration|Kelvaro engineering partner/i;

export async function probeDependencies(input: DependencyCheckInput): Promise<DependencyProbe> {
  const { platform = process.platform, search, stateDir = getDataDir() } = input;
  const isWindows = platform === "win32";
  const has = async (name: string) => (await findTool(name, platform, search)) !== null;

  // Search for the agent again, because it may have been installed since the last check.
  resetClaudeBinCache();
  const [found, python, brew, jq] = await Promise.all([
    Promise.all(TOOLS.map(async (name) => [name, await findTool(name, platform, search)] as const)),
    resolvePython({ platform }),
    platform === "darwin" && has("brew"),
    isWindows && has("jq"),
  ]);
  const tools = new Map(found);
  const isThere = (name: string) => Boolean(tools.get(name));
  const claudeCli = isThere("claude");

  const [
    packageManager,
    chromeDevtoolsMcp,
    staleNpxMcps,
    rirorazMcp,
    brainReachable,
    versions,
    harness,
    gitAuthor,
  ] = await Promise.all([
    findPackageManager(platform, brew, has),
    claudeCli && hasChromeDevtools(),
    isWindows && claudeCli ? findStaleMcps() : [],
    hasRiroraz(input.rirorazServerPath, claudeCli),
    isCloudReachable(input),
    askVersions(tools),
    isHarnessInstalled(),
    isThere("git") && isAuthorKnown().catch(() => true),
  ]);
  const harnessError = await readHarnessError();
  return {
    platform,
    packageManager,
    tmux: isThere("tmux"),
    gh: isThere("gh"),
    claudeCli,
    git: isThere("git"),
    gitAuthor,
    node: isThere("node"),
    npx: isThere("npx"),
    python3: python !== null,
    brew,
    gitBash: findGitBash({ platform, ...search }) !== null,
    jq,
    staleNpxMcps,
    harnessBundled: hasBundledHarness(),
    harnessInstalled: harness,
    harnessOptedOut: input.teamHarnessSetup === false,
    ...(harnessError && { harnessError }),
    // If GitHub doesn't answer, assume that the user is signed in.
    ghAuthed: isThere("gh") && (await isGhSignedIn(tools.get("gh") ?? "gh", GH_LIMIT_MS).catch(() => true)),
    showcaseEnabled: input.showcaseEnabled === true,
    chromeDevtoolsMcp,
    rirorazMcp,
    hasCloud: Boolean(input.cloudUrl?.trim()),
    brainReachable,
    stateDirWritable: await isWritable(stateDir),
    versions,
  };
}

const LINUX_MANAGERS: readonly [program: string, manager: PackageManager][] = [
  ["apt-get", "apt"],
  ["dnf", "dnf"],
  ["pacman", "pacman"],
  ["zypper", "zypper"],
  ["apk", "apk"],
];

async function findPackageManager(
  platform: NodeJS.Platform,
  hasBrew: boolean,
  has: (name: string) => Promise<boolean>,
): Promise<PackageManager | null> {
  if (platform === "darwin") return hasBrew ? "brew" : null;
  if (platform === "win32") return (await has("winget")) ? "winget" : null;
  const isThere = await Promise.all(LINUX_MANAGERS.map(([program]) => has(program)));
  return LINUX_MANAGERS.find((_, index) => isThere[index])?.[1] ?? null;
}

function getMcp(name: string) {
  return runClaude(["mcp", "get", name], { timeoutMs: MCP_LIMIT_MS });
}

async function isRegistered(name: string): Promise<boolean> {
  return provesRegistration(await getMcp(name));
}

/**
 * Checks whether `claude mcp get` found the server. It also connects to the server, which takes longer than our limit
 * without network. So a timeout means that there is one.
 */
export function provesRegistration({ end, exitCode }: Pick<AgentRun, "end" | "exitCode">): boolean {
  return exitCode === 0 || end === "timeout";
}

async function hasChromeDevtools(): Promise<boolean> {
  return (
    (await isRegistered("chrome-devtools")) ||
    (await isRegistered("plugin:chrome-devtools-mcp:chrome-devtools"))
  );
}

async function findStaleMcps(): Promise<string[]> {
  const stale = await Promise.all(
    REQUIRED_MCPS.map(async ({ name }) => isBareNpx((await getMcp(name)).stdout) && name),
  );
  return stale.filter((name) => name !== false);
}

/**
 * Checks whether an MCP server is started with npx directly. That fails on Windows, because npx is a script there,
 * which the agent can't start by itself.
 */
export function isBareNpx(description: string): boolean {
  const command = /^\s*Command: *(.*?)\s*$/m.exec(description)?.[1] ?? "";
  return /^npx(?:\.cmd)?$/i.test(command);
}

async function hasRiroraz(configured: string | undefined, claudeCli: boolean): Promise<boolean> {
  const path = withHome(configured?.trim() ?? "");
  if (path && existsSync(path)) return true;
  return claudeCli && isRegistered("riroraz");
}

async function isCloudReachable({ cloudUrl, cloudApiToken }: DependencyCheckInput): Promise<boolean> {
  const access = { workersUrl: cloudUrl ?? "", apiToken: cloudApiToken?.trim() ?? "" };
  if (!access.workersUrl.trim() || !access.apiToken) return false;
  // Stop as soon as the answer begins, because the team's whole memory follows and may be large.
  const enough = new Error("It answers.");
  const take = () => Promise.reject(enough);
  return askCloud(access, "/api/memory/corpus", FILE, { silenceMs: CLOUD_LIMIT_MS, take }).then(
    () => true,
    (error: unknown) => error === enough,
  );
}

async function isHarnessInstalled(): Promise<boolean> {
  if (await readInstalledStamp()) return true;
  const instructions = await readFile(join(claudeConfigDir(), "CLAUDE.md"), "utf8").catch(() => "");
  return TEAM_INSTRUCTIONS.test(instructions);
}

async function isWritable(folder: string): Promise<boolean> {
  const file = join(folder, ".write-probe");
  try {
    await ensureDir(folder);
    await writeFile(file, "");
    await rm(file);
    return true;
  } catch {
    return false;
  }
}
