import { normalizeRemoteUrl } from "../../../../common/repo-identity.js";
import { addressPart } from "../../../lib/plain-name.js";
import { RpcError } from "../../../lib/rpc-error.js";
import { aList, anObject, NOTHING } from "../../../store/cloud/answer-shapes.js";
import { askCloud } from "../../../store/cloud/ask-cloud.js";
import type { DescribeRefusal } from "../../../store/cloud/cloud-error.js";
import { requireCloud } from "../../../store/cloud/require-cloud.js";
import type { CloudAccess } from "../../../store/context.js";
import { isBoundToBrain } from "../../../store/projects/cloud-binding.js";
import type { ServerContext } from "../../context.js";
import { DESCRIBE_STATUS, fieldsOf, readFromCloud } from "./read-from-cloud.js";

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

export const SYNC_OFF = "Voxbury sync is not configured. Enable it in Settings → Connections → Voxbury.";

export function cloudProjects(ctx: Context): Promise<CloudProject[]> {
  return listCloudProjects(requireCloud(ctx), "Failed to fetch projects from cloud");
}

export async function listCloudProjects(cloud: CloudAccess, failure: string): Promise<CloudProject[]> {
  const explain: DescribeRefusal = (status, body) => `${failure}: ${DESCRIBE_STATUS(status, body)}`;
  const projects = await askCloud(cloud, "/api/projects", aList(), { explain });
  return rowsWith<CloudProject>(projects, "slug", "name");
}

/** Returns all open cards of the team's projects, including projects that aren't on this machine. */
export async function cloudGlobalInbox(
  ctx: Context,
): Promise<{ projects: CloudInboxProject[]; cards: CloudInboxCard[] }> {
  const cloud = ctx.getCloudConfig();
  const { projects, cards } = fieldsOf(await readFromCloud(cloud, "/api/global-inbox", anObject()));
  // Only count projects of this cloud. This machine may also have a project with the same slug that was never shared.
  const here = new Set(
    (await ctx.registry.listWithSlugs())
      .filter((project) => isBoundToBrain(project, cloud?.workersUrl))
      .map(({ slug }) => slug),
  );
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

/** Returns the rows in which the named fields are texts. All other fields are returned as the cloud sent them. */
function rowsWith<Row>(value: unknown, ...texts: (keyof Row & string)[]): Row[] {
  const isRow = (row: unknown): row is Row => texts.every((name) => typeof fieldsOf(row)[name] === "string");
  return Array.isArray(value) ? value.filter(isRow) : [];
}

/** Stores the URL of a project's repository in the team cloud, so that others can clone it. */
export async function setSharedRepoUrl(
  ctx: Context,
  { slug, repoUrl: typed }: { slug: string; repoUrl: string },
): Promise<{ repoUrl: string }> {
  const cloud = requireCloud(ctx, SYNC_OFF);
  const repoUrl = normalizeRemoteUrl(typed);
  if (!repoUrl) {
    throw new RpcError(
      "BAD_REQUEST",
      "Enter the address of a remote git repository, such as https://git.example.com/team/shop.git.",
    );
  }
  const request = { method: "PUT", json: { repoUrl }, explain: describeRepoRefusal };
  await askCloud(cloud, `/api/projects/${addressPart(slug)}/repo`, NOTHING, request);
  return { repoUrl };
}

function describeRepoRefusal(status: number, body: unknown): string {
  const { error } = fieldsOf(body);
  if (status === 404 && error === "Not found") {
    return "This Voxbury brain cannot save a repository URL yet. Ask whoever runs it to deploy the latest Worker.";
  }
  return typeof error === "string" && error
    ? error
    : `Voxbury did not save the repository URL (HTTP ${status}).`;
}
