/*
 * Turns the facts of a probe into the rows that the user sees, and sums rows up as one level and
 * one line. The builders set each row's level and general words, with null for a check that
 * doesn't apply. assessDependencies then drops the nulls and adds the version, a remedy that fits
 * this machine and the mark for teams. The level isn't changed after a row is built, so the later
 * steps can rely on it.
 */
import { SET_GIT_NAME } from "../../../agents/completion/author-name.js";
import { shellQuote } from "../../../lib/self-invocation.js";
import { claudeInstallCommand } from "../claude-setup/commands.js";
import { REQUIRED_MCPS, registerArgs } from "../harness/mcps.js";
import type { DependencyProbe } from "./probe.js";
import { HOMEBREW, remedyFor } from "./remedies.js";

/**
 * From best to worst. One blocked row makes the whole check blocked.
 */
export type DependencyLevel = "ok" | "degraded" | "blocked";

/** One line of the check, as the page and the commands show it. */
export interface DependencyRow {
  /**
   * Links the row to its version, its package, FOR_TEAMS and the stored record. Whoever renames an
   * id has to change those tables too. The old record then no longer matches, and the check counts
   * as never recorded.
   */
  id: string;
  label: string;
  level: DependencyLevel;
  /** What doesn't work. Like `remedy`, this is only set if something is missing. */
  consequence?: string;
  remedy?: string;
  /**
   * The text as the probe has it, for example "git version 2.39.5", so it isn't a bare number to
   * compare.
   */
  version?: string;
  /**
   * Whether something is missing that only teams use, on a machine without a team cloud. Such a row is no reason to
   * warn the user.
   */
  isForTeams?: true;
}

/**
 * The ids of the checks that only matter for a team's memory, rules, designs and sites. The screens that need one of
 * these tools say so themselves.
 */
const FOR_TEAMS = ["chrome-devtools", "riroraz", "brain", "harness", "git-bash", "jq", "gh"];

const GIT_FOR_WINDOWS = "https://git-scm.com/download/win";
const JQ = "https://jqlang.org/download";

/**
 * Also follows the last error of the harness, so it has to read well as a second sentence.
 */
const TEAM_HARNESS_REMEDY =
  "Run `plenara harness install` (adds the team's working rules to ~/.claude; what you have there stays).";

/** Turns the facts into rows, with the most basic things first. */
export function assessDependencies(probe: DependencyProbe): DependencyRow[] {
  // The nulls have to go first, because the next step reads the id and level of each row.
  return allRows(probe)
    .filter((row) => row !== null)
    .map((row) => {
      // A row whose id has no entry gets no version field at all.
      const version = new Map(Object.entries(probe.versions)).get(row.id);
      // A remedy found here replaces the row's general words, because it is spread after the row.
      // On Linux with apt, a missing git gets "sudo apt-get install -y git" instead of "Install
      // git (xcode-select --install on macOS)." If it is null, the general words stay.
      const remedy = row.level === "ok" ? null : remedyFor(row.id, probe);
      // The level stays as it is. The mark only tells the summary, the log and the client that
      // this row needs no warning.
      const isForTeams = row.level !== "ok" && !probe.hasCloud && FOR_TEAMS.includes(row.id);
      return {
        ...row,
        ...(version && { version }),
        ...(remedy && { remedy }),
        ...(isForTeams && { isForTeams }),
      };
    });
}

/**
 * The order of this list is the order of the rows and of the labels in the summary. A null stands
 * for a check that doesn't apply to this machine.
 */
function allRows(probe: DependencyProbe): (DependencyRow | null)[] {
  const { platform } = probe;
  const isWindows = platform === "win32";
  // The probe looks for jq on Windows only and reports false elsewhere, so without the first
  // condition the row would fail on every Mac and Linux machine.
  const wantsHarness = isWindows && probe.harnessBundled && !probe.harnessOptedOut;
  // The git-author row depends on git, because the probe reports no name without it and one cause
  // would show as two problems. The rows mcp-npx and session-persistence pass a fixed false, since
  // they only exist as warnings, so on Windows the level is at least degraded. The cf-token row
  // repeats the fact behind brain but isn't in FOR_TEAMS, so with publishing turned on it warns
  // even without a cloud.
  return [
    blocked("git", "git", probe.git, {
      consequence: "Nothing works: worktrees, branches and merges all shell out to git.",
      remedy: "Install git (xcode-select --install on macOS).",
    }),
    probe.git
      ? degraded("git-author", "Your name in git", probe.gitAuthor, {
          consequence: "Git refuses every commit, those of agents and of Complete.",
          remedy: SET_GIT_NAME,
        })
      : null,
    blocked("claude", "Claude Code CLI", probe.claudeCli, {
      consequence: "Cards cannot start a session; there is nothing to spawn.",
      remedy: isWindows
        ? `In PowerShell: ${claudeInstallCommand(platform).args.at(-1)}, then run claude once to sign in.`
        : "Install the Claude Code CLI and sign in.",
    }),
    wantsHarness
      ? degraded("git-bash", "Git for Windows", probe.gitBash, {
          consequence: "The team harness cannot install: its setup script is a bash script.",
          remedy: `Install Git for Windows from ${GIT_FOR_WINDOWS}.`,
        })
      : null,
    wantsHarness
      ? degraded("jq", "jq", probe.jq, {
          consequence: "The team harness cannot install.",
          remedy: `Install jq from ${JQ}.`,
        })
      : null,
    blocked("state-dir", "State directory", probe.stateDirWritable, {
      consequence:
        "Nothing persists: config, worktrees, terminal buffers and session records all live in ~/.plenara, so " +
        "sessions cannot be recorded or recovered.",
      remedy: "Make ~/.plenara writable by this user.",
    }),
    blocked("node", "Node.js", probe.node, {
      consequence:
        "Every MCP server and every tool started through npx runs on this runtime, and the packaged app does not " +
        "include one.",
      remedy: "Install Node 20 or newer.",
    }),
    degraded("npx", "npx", probe.npx, {
      consequence:
        "Every MCP server is spawned through npx, so sessions lose memory, docs and browser tools without anything " +
        "in the session saying so.",
      remedy: "Install npm (it ships with Node), which provides npx.",
    }),
    degraded("chrome-devtools", "chrome-devtools MCP", probe.chromeDevtoolsMcp, {
      consequence:
        "Browser QC silently never runs. The session still reports a score, but it covers static checks only — a " +
        "design scored 100/100 and shipped a broken footer this way, because the rendered-contrast and mobile-menu " +
        "checks were skipped without a word.",
      remedy: chromeDevtoolsRemedy(platform),
    }),
    isWindows && probe.staleNpxMcps.length > 0
      ? degraded("mcp-npx", "MCP server registration", false, {
          consequence: `${probe.staleNpxMcps.join(", ")} cannot start on Windows: they are registered with a bare npx.`,
          remedy: `${probe.staleNpxMcps.map((name) => `claude mcp remove ${name} --scope user`).join("; ")}, then restart Plenara.`,
        })
      : null,
    degraded("riroraz", "riroraz MCP", probe.rirorazMcp, {
      consequence:
        "WordPress sites cannot be updated at all. Deploy to WordPress is hidden, and the Sites screen would " +
        "otherwise collect WordPress credentials that nothing on this machine can use. Vediza DAV is unaffected — it " +
        "publishes to your organization's design host and never touches riroraz.",
      remedy:
        "Set the riroraz server path (<path to>/riroraz/mcp-server/dist/index.js) in Settings → Connections → WordPress.",
    }),
    degraded("brain", "Voxbury brain", probe.brainReachable, {
      consequence:
        "Shared memory, docs and card state cannot be read or written, so sessions run without the team's " +
        "accumulated context.",
      remedy: probe.hasCloud
        ? "Check the cloud API token in Settings → Connections → Voxbury and that the Worker is up."
        : "Connect your team's cloud in Settings → Connections → Voxbury.",
    }),
    degraded("python3", isWindows ? "Python 3" : "python3", probe.python3, {
      consequence: "SEO page classification and the redirect scripts cannot run.",
      remedy: "Install Python 3.",
    }),
    platform === "darwin"
      ? degraded("brew", "Homebrew", probe.brew, {
          consequence:
            "The Claude Code CLI cannot be upgraded from inside the app; it has to be updated by hand.",
          remedy: `Install Homebrew from ${HOMEBREW}.`,
        })
      : null,
    platform === "darwin" || platform === "linux"
      ? degraded("tmux", "tmux", probe.tmux, {
          consequence:
            "Sessions do not survive a restart. Every update kills every running terminal, leaving session records " +
            "that point at work no longer running.",
          remedy: "brew install tmux (macOS), apt install tmux (Debian/Ubuntu) or pacman -S tmux (Arch).",
        })
      : null,
    isWindows
      ? degraded("session-persistence", "Session persistence", false, {
          consequence: "Restarting or updating Plenara ends every running session on Windows.",
          remedy: "Finish or pause running sessions before you restart or install an update.",
        })
      : null,
    probe.harnessBundled ? harnessRow(probe) : null,
    probe.showcaseEnabled
      ? degraded("cf-token", "Design publishing", probe.brainReachable, {
          consequence:
            "Publishing a design and updating the gallery go through your organization's brain, and it is not reachable.",
          remedy: "Sign in with `plenara quellan login`, then restart Plenara.",
        })
      : null,
    githubRow(probe),
  ];
}

/**
 * Both are required, so each failing row has words of its own to fall back on if remedyFor finds
 * nothing.
 */
type Texts = Required<Pick<DependencyRow, "consequence" | "remedy">>;

/**
 * For what Plenara can't work without. The texts are dropped if the check is ok, which keeps the
 * rule that only a failing row has them.
 */
function blocked(id: string, label: string, isOk: boolean, texts: Texts): DependencyRow {
  return isOk ? { id, label, level: "ok" } : { id, label, level: "blocked", ...texts };
}

/**
 * Like blocked, but for a lack that costs only some features.
 */
function degraded(id: string, label: string, isOk: boolean, texts: Texts): DependencyRow {
  return isOk ? { id, label, level: "ok" } : { id, label, level: "degraded", ...texts };
}

function chromeDevtoolsRemedy(platform: NodeJS.Platform): string {
  const server = REQUIRED_MCPS.find(({ name }) => name === "chrome-devtools");
  // The user pastes this into a shell. The Windows command prompt doesn't treat single quotes as
  // quotes, so words get double quotes there.
  const quote = platform === "win32" ? (word: string) => `"${word}"` : shellQuote;
  const words = server ? registerArgs(server, platform) : [];
  // Plain words such as chrome-devtools-mcp@latest stay as they are, and a script with spaces is
  // quoted as one word. An empty word doesn't match either, so it is quoted and not lost.
  return ["claude mcp", ...words.map((word) => (/^[\w@./:\\-]+$/.test(word) ? word : quote(word)))].join(" ");
}

function harnessRow({ harnessInstalled, harnessOptedOut, harnessError }: DependencyProbe): DependencyRow {
  // An installed harness keeps the normal label even if the user has opted out since.
  const isOptedOut = !harnessInstalled && harnessOptedOut;
  const label = isOptedOut ? "Team harness (turned off in config.json)" : "Team harness";
  // Opting out counts as ok, so the row only fails if the harness is wanted and not there.
  return degraded("harness", label, harnessInstalled || harnessOptedOut, {
    consequence: "Sessions run without the team's working rules.",
    remedy: harnessError ? `${harnessError} ${TEAM_HARNESS_REMEDY}` : TEAM_HARNESS_REMEDY,
  });
}

/**
 * Covers two problems under one id, a missing tool and a missing sign-in. The record therefore
 * sees a change from one to the other as still failing, not as something new.
 */
function githubRow({ gh, ghAuthed }: DependencyProbe): DependencyRow {
  const consequence = "Designs cannot reach the shared DNA repository.";
  if (gh) {
    const label = ghAuthed ? "GitHub CLI" : "GitHub CLI sign-in";
    // remedyFor returns null for a tool that exists, so this advice is never replaced by an
    // install command.
    return degraded("gh", label, ghAuthed, { consequence, remedy: "Run `gh auth login`." });
  }
  // Shown only where remedyFor has no answer. With apt the user reads "sudo apt-get install -y gh"
  // instead.
  const remedy = "Install the GitHub CLI (brew install gh), then run `gh auth login`.";
  return degraded("gh", "GitHub CLI", false, { consequence, remedy });
}

/**
 * Returns the worst level, and "ok" for an empty list. Rows marked isForTeams count here, unlike
 * in the summary, so the level can be degraded while the summary reports no problem.
 */
export function overallLevel(rows: readonly Pick<DependencyRow, "level">[]): DependencyLevel {
  if (rows.some(({ level }) => level === "blocked")) return "blocked";
  return rows.some(({ level }) => level === "degraded") ? "degraded" : "ok";
}

export function summarizeDependencies(rows: readonly DependencyRow[]): string {
  const failing = rows.filter(({ level, isForTeams }) => level !== "ok" && !isForTeams);
  if (failing.length === 0) return "Everything Plenara needs is installed and configured.";
  const blocking = failing.filter(({ level }) => level === "blocked").length;
  // Only two levels are left after the filter, so what isn't blocked is degraded.
  const degrading = failing.length - blocking;
  // A count of zero is falsy and gets filtered out. One blocked and two degraded rows give "1
  // blocking, 2 degrading".
  const counts = [blocking && `${blocking} blocking`, degrading && `${degrading} degrading`].filter(Boolean);
  // Names the labels, not the ids, so a gh that isn't signed in appears as "GitHub CLI sign-in".
  return `${counts.join(", ")} — ${failing.map(({ label }) => label).join(", ")}`;
}
