import type { AppConfig } from "../../../common/records/config.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { platformCloudConfig } from "../cloud/platform-cloud-config.js";
import { readStateFile } from "../json-file.js";
import { getProjectMetaPath } from "../paths.js";
import { isBoundToBrain } from "../projects/cloud-binding.js";
import { BoardManager } from "./board-manager.js";
import type { BoardStore } from "./board-store.js";
import { CloudBoardClient } from "./cloud-board-client.js";
import { orLastBoard } from "./last-board.js";
import { signedOutBoard } from "./signed-out-board.js";

/** The store of a project's board, wherever the project keeps it now. */
export async function openBoardStore(slug: string, config: Pick<AppConfig, "cloud">): Promise<BoardStore> {
  const cloud = platformCloudConfig(config);
  if (!cloud?.enabled || !cloud.workersUrl.trim()) return new BoardManager(slug);
  const { value: meta } = await readStateFile<ProjectMeta>(getProjectMetaPath(slug));
  if (!meta || !isBoundToBrain(meta, cloud.workersUrl)) return new BoardManager(slug);
  if (!cloud.apiToken.trim()) return signedOutBoard(slug);
  return orLastBoard(new CloudBoardClient(slug, cloud.workersUrl, cloud.apiToken), cloud.workersUrl);
}
