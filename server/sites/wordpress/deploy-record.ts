import { z } from "zod";
import { parseJson } from "../../../common/json.js";
import { siteHost } from "../../../common/site-host.js";

/** The file that an agent writes into its worktree when its deploy is done. */
export const DEPLOY_RECORD = "deploy-record.json";

const filled = z.string().min(1);
const id = z.number().int().positive();

/** If you change these rules, also change `faultOf`, which describes what is wrong with a record. */
const recordSchema = z.looseObject({
  siteUrl: filled,
  rirorazProfile: filled,
  designId: filled,
  publishUrl: filled,
  pages: z.array(z.looseObject({ source: filled, slug: filled, id })).min(1),
  snippets: z.array(z.looseObject({ slug: filled, id })),
  assets: z.record(z.string(), filled),
});

/** What an agent has built on a WordPress site, according to its own record. The next update starts from here. */
export type WpDeployRecord = z.infer<typeof recordSchema>;

/** Returns the record, or the first problem with it. */
export function validateDeployRecord(text: string, deploy: RecordedDeploy): WpDeployRecord | string {
  const json = parseJson(text);
  if (json === undefined) return "deploy-record.json is not JSON";
  const { data, error } = recordSchema.safeParse(Object(json));
  if (data) return isRecordOf(data, deploy) ? data : "deploy-record.json is of another deploy";
  const broken = error.issues.map(({ path }) => path);
  const field = Object.keys(recordSchema.shape).find((name) => broken.some(([first]) => first === name));
  const isInEntry = broken.some(([first, entry]) => first === field && entry !== undefined);
  return `deploy-record.json ${faultOf(field ?? "", isInEntry)}`;
}

/** The design and the site that a record must be about. */
export interface RecordedDeploy {
  designId: string;
  siteUrl: string;
}

/**
 * Whether a record is about this deploy. A worktree may contain the record of another one, whose pages belong to
 * another client.
 */
function isRecordOf(record: WpDeployRecord, { designId, siteUrl }: RecordedDeploy): boolean {
  return record.designId === designId && siteHost(record.siteUrl) === siteHost(siteUrl);
}

function faultOf(field: string, isInEntry: boolean): string {
  if (field === "pages") return isInEntry ? "has pages without a source, slug and id" : "lists no pages";
  if (field === "snippets") return "has snippets without a slug and id";
  return `has no ${field}`;
}
