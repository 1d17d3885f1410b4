import type { AppConfig } from "../../../common/records/config.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { platformCloudConfig } from "../cloud/platform-cloud-config.js";
import { readStateFile } from "../json-file.js";
import { getProjectMetaPath } from "../paths.js";
import { isBoundToBrain } from "../projects/cloud-binding.js";
import { BoardManager } from "./board-manager.js";
import type { BoardStore } from "./board-store.js";
import { bringBoardUpToDate } from "./bring-board-up-to-date.js";
import { CloudBoardClient } from "./cloud-board-client.js";
import { withLastBoard } from "./last-board.js";
import { signedOutBoard } from "./signed-out-board.js";

/** Opens a project's board where the project keeps it now: on this machine or in the team cloud. */
export async function openBoardStore(slug: string, config: Pick<AppConfig, "cloud">): Promise<BoardStore> {
  const cloud = platformCloudConfig(config);
  const isOn = cloud?.enabled && cloud.workersUrl.trim() !== "";
  const reading = readStateFile<ProjectMeta>(getProjectMetaPath(slug));
  // Without a cloud the board can only be local, so it doesn't matter if `meta.json` can't be read.
  const { value: meta } = await (isOn ? reading : reading.catch(() => ({ value: null })));
  if (!isOn || !meta || !isBoundToBrain(meta, cloud.workersUrl)) {
    if (meta?.cloudSynced) await bringBoardUpToDate(slug, meta);
    return new BoardManager(slug);
  }
  if (!cloud.apiToken.trim()) return signedOutBoard(slug);
  return withLastBoard(new CloudBoardClient(slug, cloud.workersUrl, cloud.apiToken), cloud.workersUrl);
}
