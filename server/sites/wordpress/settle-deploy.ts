import { join } from "node:path";
import type { SessionRecord, SessionState } from "../../../common/records/session.js";
import { withoutTrailingSlashes } from "../../store/cloud/platform-cloud-config.js";
import { readRegularFile } from "../../store/trust/regular-file.js";
import type { StudioDeploy } from "../studio/studio-records.js";
import { validateDeployRecord } from "./deploy-record.js";

const AT_REST: readonly SessionState[] = ["review", "paused", "completed", "failed"];
const SEE_CARD = "Open its card to see what happened.";

export type SettledDeploy = Pick<StudioDeploy, "state" | "error" | "record" | "finishedAt">;

/** What became of a deploy whose agent has come to rest; null while there is nothing to say. */
export async function settleWordpressDeploy(
  deploy: Pick<StudioDeploy, "state">,
  session: Pick<SessionRecord, "state" | "workspacePath"> | null,
  now: () => Date = () => new Date(),
): Promise<SettledDeploy | null> {
  if (deploy.state !== "running") return null;
  const failed = (error: string): SettledDeploy => ({
    state: "failed",
    error,
    finishedAt: now().toISOString(),
  });
  if (!session) return failed("The deploy's session is gone, so its result is unknown. Deploy again.");
  if (!AT_REST.includes(session.state)) return null;
  const text = session.workspacePath && (await readRecord(session.workspacePath));
  if (!text) return failed(`The deploy finished without writing deploy-record.json. ${SEE_CARD}`);
  const record = validateDeployRecord(text);
  if (typeof record === "string") return failed(`The deploy finished, but ${record}. ${SEE_CARD}`);
  return { state: "done", record, finishedAt: now().toISOString() };
}

async function readRecord(workspace: string): Promise<string | null> {
  return readRegularFile(join(workspace, "deploy-record.json")).then(
    (bytes) => bytes.toString("utf8"),
    () => null,
  );
}

export interface PageLink {
  name: string;
  /** The page in the published design, and on the site. */
  sourceUrl: string;
  liveUrl: string;
}

/**
 * The pages that a deploy has built; of an update those that it changed. One that changed the engine alone changed
 * them all.
 */
export function deployedPageLinks(
  deploy: Pick<StudioDeploy, "mode" | "record" | "publishUrl" | "siteUrl" | "changedPages">,
): PageLink[] {
  const { mode, record, publishUrl, siteUrl, changedPages = [] } = deploy;
  const base = publishUrl.endsWith("/") ? publishUrl : `${publishUrl}/`;
  const site = withoutTrailingSlashes(siteUrl);
  const pages = record?.pages ?? [];
  const changed = mode === "update" ? pages.filter(({ source }) => changedPages.includes(source)) : [];
  return (changed.length > 0 ? changed : pages).map(({ source, slug }) => ({
    name: source,
    sourceUrl: source === "index.html" ? base : base + source,
    liveUrl: `${site}/${slug}/`,
  }));
}
