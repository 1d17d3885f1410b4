/*
 * Reports for each integration whether it can be used and, if not, what the user can do.
 * `readiness` supplies the real probes, and `integrationReadiness` runs them together and words
 * their answers. A probe that fails is kept apart from one that answers no. If a Teamwork
 * configuration exists, its entry is then replaced by the result of asking Teamwork itself.
 */
import type { AgentsContext } from "../../agents/context.js";
import { isGhSignedIn, isRepoToolInstalled } from "../../lib/process/repo-tools.js";
import { readCredentials } from "../mail/google-credentials.js";
import { trackerStatus } from "../time/tracker-status.js";

export interface Readiness {
  ok: boolean;
  label: string;
  /** What the user can do if the source isn't ready. */
  remedy?: string;
}

type Probe = () => Promise<boolean>;
type Probes = Record<
  "ghInstalled" | "ghAuthed" | "glabInstalled" | "teamworkConfigured" | "googleConnected",
  Probe
>;

const UNKNOWN: Readiness = { ok: false, label: "Could not check" };

/** Checks whether the services behind the integrations can be used. */
export async function integrationReadiness(
  probes: Probes,
): Promise<Record<"github" | "gitlab" | "teamwork" | "gmail", Readiness>> {
  // Turns a rejected probe into null, so that one failure neither rejects `Promise.all` nor hides
  // the other answers.
  const ask = (probe: Probe) => probe().catch(() => null);
  // The names must stay in the order of the probes below. All have the same type, so the compiler
  // wouldn't notice a swap.
  const [ghInstalled, ghAuthed, glabInstalled, teamworkConfigured, googleConnected] = await Promise.all([
    ask(probes.ghInstalled),
    ask(probes.ghAuthed),
    ask(probes.glabInstalled),
    ask(probes.teamworkConfigured),
    ask(probes.googleConnected),
  ]);
  // For GitHub, `ghInstalled && ghAuthed` passes null on: if the installation couldn't be checked,
  // the result is "Could not check" even when the sign-in probe said yes. Installed but not signed
  // in gives false, and so "Not signed in".
  return {
    github:
      ghInstalled === false
        ? {
            ok: false,
            label: "gh not installed",
            remedy: "Install the GitHub CLI (gh) and run `gh auth login`.",
          }
        : readinessOf(ghInstalled && ghAuthed, "Connected", "Not signed in", "Run `gh auth login`."),
    gitlab: readinessOf(
      glabInstalled,
      "Installed",
      "glab not installed",
      "Install the GitLab CLI (glab) and run `glab auth login`.",
    ),
    teamwork: readinessOf(
      teamworkConfigured,
      "Connected",
      "No API key",
      "Add your Teamwork site URL and API key in Options.",
    ),
    gmail: readinessOf(
      googleConnected,
      "Connected",
      "Not connected",
      "Connect your Google account in Options.",
    ),
  };
}

function readinessOf(isReady: boolean | null, ready: string, unready: string, remedy: string): Readiness {
  // Must come before the truth test, because null is falsy and would otherwise be shown as not
  // ready, with a remedy that may not fit.
  if (isReady === null) return UNKNOWN;
  return isReady ? { ok: true, label: ready } : { ok: false, label: unready, remedy };
}

export async function readiness({ teamwork }: Pick<AgentsContext, "teamwork">) {
  const found = await integrationReadiness({
    ghInstalled: () => isRepoToolInstalled("gh"),
    ghAuthed: () => isGhSignedIn(),
    glabInstalled: () => isRepoToolInstalled("glab"),
    teamworkConfigured: async () => (await teamwork.getTeamworkConfig()) !== null,
    googleConnected: async () => {
      const credentials = await readCredentials();
      // Saved credentials that are marked invalid count as not connected, so the user is told to
      // connect again.
      return credentials !== null && !credentials.invalid;
    },
  });
  // Without a configuration there is no key to check, so the advice to add one stays.
  return found.teamwork.ok ? { ...found, teamwork: await readinessOfKey() } : found;
}

/** Checks the saved key with Teamwork, because a key is saved even if Teamwork refuses it. */
async function readinessOfKey(): Promise<Readiness> {
  // `text` is the label if the key works and the remedy otherwise. A state other than connected or
  // refused counts as unknown, not as a bad key.
  const { state, text } = await trackerStatus({ tracker: "teamwork" });
  if (state === "connected") return { ok: true, label: text };
  return state === "refused"
    ? { ok: false, label: "Key refused", remedy: text }
    : { ...UNKNOWN, remedy: text };
}
