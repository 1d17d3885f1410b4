import type { Board } from "../../../../common/records/board.js";
import { originUrlOf, sameRepository } from "../../../agents/git/repo-identity.js";
import { addressPart } from "../../../lib/plain-name.js";
import { boardFrom } from "../../../store/board/board-file.js";
import { aList } from "../../../store/cloud/answer-shapes.js";
import { askCloud } from "../../../store/cloud/ask-cloud.js";
import { nullIfMissing } from "../../../store/cloud/cloud-error.js";
import type { CloudAccess } from "../../../store/context.js";
import { readStateFile } from "../../../store/json-file.js";
import { getProjectBoardPath } from "../../../store/paths.js";
import { normalizeWorkersUrl } from "../../../store/projects/cloud-binding.js";
import { findProject } from "../../../store/projects/project-metas.js";
import { DESCRIBE_STATUS, fieldsOf } from "./read-from-cloud.js";
import { listCloudProjects } from "./team-projects.js";

/**
 * Checks whether the cloud has a different project with the same slug. If this machine's project was never in this
 * cloud, a card that only the cloud has must belong to another project. If there is no such card, compares the
 * repositories.
 */
export async function isOtherProject(cloud: CloudAccess, slug: string): Promise<boolean> {
  const project = await findProject(slug);
  if (!project || project.cloudSynced || project.cloudBrain === normalizeWorkersUrl(cloud.workersUrl)) {
    return false;
  }
  const listing = askCloud(cloud, `/api/projects/${addressPart(slug)}/cards`, aList(), {
    explain: DESCRIBE_STATUS,
  });
  const rows = await nullIfMissing(listing);
  if (!rows) return false;
  const path = getProjectBoardPath(slug);
  const { cards } = boardFrom((await readStateFile<Board>(path)).value, path);
  const here = new Set(cards.map(({ id }) => id));
  if (rows.some((row) => !here.has(String(fieldsOf(row).id)))) return true;
  const listed = await listCloudProjects(cloud, "Failed to fetch projects from Voxbury");
  const theirs = listed.find((other) => other.slug === slug)?.repo_url;
  const own = project.repoPath && (await originUrlOf(project.repoPath));
  return theirs && own ? !sameRepository(theirs, own) : Boolean(theirs) !== Boolean(own);
}
