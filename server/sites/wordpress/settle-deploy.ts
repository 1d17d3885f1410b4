import { join } from "node:path";
import type { SessionRecord, SessionState } from "../../../common/records/session.js";
import { withoutTrailingSlashes } from "../../store/cloud/platform-cloud-config.js";
import { readRegularFile } from "../../store/trust/regular-file.js";
import type { StudioDeploy } from "../studio/studio-records.js";
import { DEPLOY_RECORD, type RecordedDeploy, validateDeployRecord } from "./deploy-record.js";

const AT_REST: readonly SessionState[] = ["review", "paused", "completed", "failed"];
const SEE_CARD = "Open its card to see what happened.";

export type SettledDeploy = Pick<StudioDeploy, "state" | "error" | "record" | "finishedAt">;

interface DeployAgent {
  session: Pick<SessionRecord, "state" | "workspacePath"> | null;
  /** Asked only where it matters. */
  isAlive(): Promise<boolean>;
}

/**
 * What became of a deploy whose agent has come to rest; null while there is nothing to say. An agent rests after each
 * turn, also when it has only asked something: as long as it lives, the record may still come.
 */
export async function settleWordpressDeploy(
  deploy: Pick<StudioDeploy, "state"> & RecordedDeploy,
  { session, isAlive }: DeployAgent,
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
  const record = text ? validateDeployRecord(text, deploy) : null;
  if (record && typeof record !== "string") return { state: "done", record, finishedAt: now().toISOString() };
  if (await isAlive()) return null;
  if (!record) return failed(`The deploy finished without writing deploy-record.json. ${SEE_CARD}`);
  return failed(`The deploy finished, but ${record}. ${SEE_CARD}`);
}

async function readRecord(workspace: string): Promise<string | null> {
  return readRegularFile(join(workspace, DEPLOY_RECORD)).then(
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
