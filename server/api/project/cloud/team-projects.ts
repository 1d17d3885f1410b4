import { normalizeRemoteUrl } from "../../../../common/repo-identity.js";
import { slugOf } from "../../../agents/session/card-session.js";
import { addressPart } from "../../../lib/plain-name.js";
import { RpcError } from "../../../lib/rpc-error.js";
import { unreadableAnswer } from "../../../store/cloud/cloud-api.js";
import type { CloudAccess } from "../../../store/context.js";
import type { ServerContext } from "../../context.js";
import { askCloud, fieldsOf, readFromCloud } from "./ask-cloud.js";

type Context = Pick<ServerContext, "registry" | "getCloudConfig">;

/** A project as the team cloud lists it. */
export interface CloudProject {
  slug: string;
  name: string;
  repo_url: string | null;
  active_cards?: number;
}

export interface CloudInboxProject {
  slug: string;
  name: string;
  joinedByMe: boolean;
}

export interface CloudInboxCard {
  projectSlug: string;
  projectName: string;
  id: string;
  title: string;
  prompt: string;
  columnId: string;
  primaryAssigneeName?: string | null;
  primaryAssigneeSub?: string | null;
  primaryAssigneeUserId?: number | string | null;
  updatedAt: string;
  sessionState?: string | null;
  joinedByMe: boolean;
}

const CLOUD_OFF = "Cloud sync is not configured. Enable it in Settings → Connections → Voxbury.";
const SYNC_OFF = "Voxbury sync is not configured. Enable it in Settings → Connections → Voxbury.";

export function requireCloud(ctx: Pick<Context, "getCloudConfig">, otherwise = SYNC_OFF): CloudAccess {
  const cloud = ctx.getCloudConfig();
  if (!cloud) throw new RpcError("PRECONDITION_FAILED", otherwise);
  return cloud;
}

export function cloudProjects(ctx: Context): Promise<CloudProject[]> {
  return listCloudProjects(requireCloud(ctx, CLOUD_OFF), "Failed to fetch projects from cloud");
}

export async function listCloudProjects(cloud: CloudAccess, failure: string): Promise<CloudProject[]> {
  const { ok, status, json } = await askCloud(cloud, "/api/projects");
  if (!ok) throw new RpcError("INTERNAL_SERVER_ERROR", `${failure}: HTTP ${status}`);
  if (!Array.isArray(json)) throw unreadableAnswer();
  return rowsWith<CloudProject>(json, "slug", "name");
}

/** Everything that is open in the team's projects, also in those that are not on this machine. */
export async function cloudGlobalInbox(
  ctx: Context,
): Promise<{ projects: CloudInboxProject[]; cards: CloudInboxCard[] }> {
  const { projects, cards } = fieldsOf(await readFromCloud(ctx.getCloudConfig(), "/api/global-inbox"));
  const here = new Set(ctx.registry.slugsInUse());
  return {
    projects: rowsWith<CloudInboxProject>(projects, "slug").map((project) => ({
      ...project,
      joinedByMe: here.has(project.slug),
    })),
    cards: rowsWith<CloudInboxCard>(cards, "projectSlug", "id").map((card) => ({
      ...card,
      joinedByMe: here.has(card.projectSlug),
    })),
  };
}

/** The rows that say whose they are. What else stands in them is the cloud's own, as it comes. */
function rowsWith<Row>(value: unknown, ...texts: (keyof Row & string)[]): Row[] {
  const isRow = (row: unknown): row is Row => texts.every((name) => typeof fieldsOf(row)[name] === "string");
  return Array.isArray(value) ? value.filter(isRow) : [];
}

/** Tells the team where a project's repository is, so that others can clone it. */
export async function setSharedRepoUrl(
  ctx: Context,
  { slug: key, repoUrl: typed }: { slug: string; repoUrl: string },
): Promise<{ repoUrl: string }> {
  const cloud = requireCloud(ctx);
  const repoUrl = normalizeRemoteUrl(typed);
  if (!repoUrl) {
    throw new RpcError(
      "BAD_REQUEST",
      "Enter the address of a remote git repository, such as https://git.example.com/team/shop.git.",
    );
  }
  const slug = addressPart(await slugOf(ctx, key));
  const answer = await askCloud(cloud, `/api/projects/${slug}/repo`, { method: "PUT", body: { repoUrl } });
  if (!answer.ok) throw new RpcError("INTERNAL_SERVER_ERROR", refusalOf(answer));
  return { repoUrl };
}

function refusalOf({ status, json }: { status: number; json: unknown }): string {
  const { error } = fieldsOf(json);
  if (status === 404 && error === "Not found") {
    return "This Voxbury brain cannot save a repository URL yet. Ask whoever runs it to deploy the latest Worker.";
  }
  return typeof error === "string" && error
    ? error
    : `Voxbury did not save the repository URL (HTTP ${status}).`;
}
