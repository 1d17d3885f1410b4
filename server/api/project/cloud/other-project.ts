import type { Board } from "../../../../common/records/board.js";
import { addressPart } from "../../../lib/plain-name.js";
import { boardFrom } from "../../../store/board/board-file.js";
import { unreadableAnswer } from "../../../store/cloud/cloud-api.js";
import type { CloudAccess } from "../../../store/context.js";
import { readStateFile } from "../../../store/json-file.js";
import { getProjectBoardPath } from "../../../store/paths.js";
import { normalizeWorkersUrl } from "../../../store/projects/cloud-binding.js";
import { findProject } from "../../../store/projects/project-metas.js";
import { askCloud, fieldsOf } from "./ask-cloud.js";

/**
 * Whether the cloud's project of this slug is another one than this machine's. A project that never was in this cloud
 * can have no card there that is missing here; what a first sync left behind when it was cut off, it has itself.
 */
export async function isOtherProject(cloud: CloudAccess, slug: string): Promise<boolean> {
  const project = await findProject(slug);
  if (!project || project.cloudSynced || project.cloudBrain === normalizeWorkersUrl(cloud.workersUrl)) {
    return false;
  }
  const { ok, status, json } = await askCloud(cloud, `/api/projects/${addressPart(slug)}/cards`);
  if (status === 404) return false;
  if (!ok) throw new Error(`HTTP ${status}`);
  if (!Array.isArray(json)) throw unreadableAnswer();
  const path = getProjectBoardPath(slug);
  const { cards } = boardFrom((await readStateFile<Board>(path)).value, path);
  const here = new Set(cards.map(({ id }) => id));
  return json.some((row) => !here.has(String(fieldsOf(row).id)));
}
