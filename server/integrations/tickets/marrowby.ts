import type { AppConfig } from "../../../common/records/config.js";
import { originUrlOf } from "../../agents/git/repo-identity.js";
import { log } from "../../lib/log.js";
import { type CloudSettings, platformCloudConfig } from "../../store/cloud/platform-cloud-config.js";
import { marrowbyCredentials } from "../../store/tokens/marrowby.js";
import { createMarrowbyClient, type MarrowbyClient, type MarrowbyProject } from "./marrowby-client.js";
import { linkedProjectKey, readProjectLinkResult, unreadableLink, writeProjectLink } from "./project-link.js";

const MAX_SUMMARY_CHARACTERS = 255;

/** Creates a ticket for a new card. If this throws, the card isn't created. */
export async function createIssueForCard(
  config: AppConfig,
  slug: string,
  title: string,
  projectKey?: string,
  fetchFn?: typeof fetch,
): Promise<{ key: string; summary: string }> {
  const credentials = marrowbyCredentials(config);
  if (!credentials)
    throw new Error(
      "Marrowby is not connected. Connect it in Settings → Connections → Integrations to create a ticket.",
    );
  const read = await readProjectLinkResult(platformCloudConfig(config), slug, { fetchFn });
  if (read.state === "unreadable") throw unreadableLink(read.reason);
  const link = read.state === "linked" ? read.link : null;
  if (link?.enabled === false) {
    throw new Error("Marrowby is turned off for this project. Turn it on in Project settings, Marrowby tab.");
  }
  const project = projectKey ?? linkedProjectKey(link);
  if (!project) {
    throw new Error(
      "This project is not linked to a Marrowby project. Pick a project, or link one in Project settings, Marrowby tab.",
    );
  }
  const client = createMarrowbyClient(credentials, { fetchFn });
  const { key, summary } = await client.createIssue(project, { summary: ticketSummary(title) });
  return { key, summary };
}

function ticketSummary(title: string): string {
  return title.trim().slice(0, MAX_SUMMARY_CHARACTERS);
}

/** "choose": several Marrowby projects fit the repository, so the user has to decide. */
export type ProjectLinkStatus = "none" | "choose" | "linked" | "already" | "skipped";

export type AutoLink =
  | {
      status: "skipped";
      reason: "marrowby-not-connected" | "no-shared-project" | "turned-off" | "marrowby-error";
    }
  | { status: "already"; projectKey: string }
  | { status: "none"; remote: string | null }
  | { status: "choose"; remote: string; candidates: MarrowbyProject[] }
  | { status: "linked"; project: MarrowbyProject };

/** Links a board to the Marrowby project with the same repository, if there is exactly one. */
export async function autoLinkProject({
  marrowby,
  cloud,
  slug,
  remote,
  fetchFn,
}: {
  marrowby: Pick<MarrowbyClient, "resolveProject"> | null;
  cloud: CloudSettings | null;
  slug: string;
  remote: string | null;
  fetchFn?: typeof fetch;
}): Promise<AutoLink> {
  if (!marrowby) return { status: "skipped", reason: "marrowby-not-connected" };
  const read = await readProjectLinkResult(cloud, slug, { fetchFn });
  if (read.state !== "linked") return { status: "skipped", reason: "no-shared-project" };
  const { projectKey, enabled } = read.link;
  if (projectKey) return { status: "already", projectKey };
  if (!enabled) return { status: "skipped", reason: "turned-off" };
  if (!remote) return { status: "none", remote: null };
  try {
    const candidates = await marrowby.resolveProject(remote);
    const [project] = candidates;
    if (!project) return { status: "none", remote };
    if (candidates.length > 1) return { status: "choose", remote, candidates };
    await writeProjectLink(cloud, slug, { projectKey: project.key, projectName: project.name }, fetchFn);
    return { status: "linked", project };
  } catch {
    return { status: "skipped", reason: "marrowby-error" };
  }
}

/** Links a board to the Marrowby project with the repository in `folder`. Uses the saved sign-in. */
export async function linkMarrowbyProject(
  config: AppConfig,
  slug: string,
  folder: string,
): Promise<ProjectLinkStatus> {
  const credentials = marrowbyCredentials(config);
  const linked = await autoLinkProject({
    marrowby: credentials && createMarrowbyClient(credentials),
    cloud: platformCloudConfig(config),
    slug,
    remote: credentials && (await remoteOf(folder)),
  });
  if (linked.status === "linked") {
    log("marrowby", `linked ${slug} to Marrowby project ${linked.project.key}`);
  }
  return linked.status;
}

/**
 * Returns the address that a folder's repository was cloned from, without any password in it. Null if there is none.
 */
export async function remoteOf(folder: string | undefined): Promise<string | null> {
  const url = folder ? await originUrlOf(folder) : null;
  return url && withoutLogin(url);
}

/** Removes the user and the password from an address. "git@host:path" has no password, so it stays. */
export function withoutLogin(url: string): string {
  return url.replace(/^([a-z][a-z0-9+.-]*:\/\/)[^/?#]*@/i, "$1");
}
