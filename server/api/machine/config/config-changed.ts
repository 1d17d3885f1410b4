import { cloudSectionSchema } from "../../../../common/records/config.js";
import { setGoogleOAuthClient } from "../../../integrations/mail/google-client.js";
import { logFailure } from "../../../lib/log.js";
import { waitForCopy } from "../../../store/board/bring-board-up-to-date.js";
import { platformCloudConfig, usableCloud } from "../../../store/cloud/platform-cloud-config.js";
import type { CloudAccess } from "../../../store/context.js";
import { isBoundToBrain } from "../../../store/projects/cloud-binding.js";
import type { ProjectWithSlug } from "../../../store/projects/project-registry.js";
import type { ServerContext } from "../../context.js";
import { copySharedBoard } from "../../project/cloud/copy-board.js";
import { expectLateCards, hasArrived, sendLateCards } from "../../project/cloud/late-cards.js";

interface Follower {
  keys: readonly string[];
  /**
   * Called once the live configuration has the new value. `before` is the old one. The user's request waits for this,
   * so that everything they do next uses the new setting.
   */
  follow(ctx: ServerContext, before: unknown): Promise<void> | void;
}

/** What has to react to a changed setting. Code that reads its settings each time isn't listed here. */
const FOLLOWERS: readonly Follower[] = [
  {
    // Close all boards, because these settings decide whether a board is opened on this machine or in the team cloud.
    keys: ["cloud"],
    async follow({ registry, evictBoardManager, getCloudConfig }, before) {
      const projects = await registry.listWithSlugs();
      const cloud = getCloudConfig();
      copyBoardsOf(before, cloud?.workersUrl, projects);
      expectLateCards();
      for (const { slug } of projects) await evictBoardManager(slug);
      if (cloud) void sendWhatWaits(projects, cloud);
    },
  },
  {
    keys: ["editor"],
    async follow({ getFocusWorkspace }) {
      const workspace = await getFocusWorkspace();
      workspace.refreshLocks();
      workspace.refreshAwake();
    },
  },
  {
    keys: ["googleOAuthClientId", "googleOAuthClientSecret"],
    follow: ({ config }) => setGoogleOAuthClient(config.googleOAuthClientId, config.googleOAuthClientSecret),
  },
];

/**
 * Starts to copy the boards of the former cloud, because from now on only the copies are used. Opening such a board
 * waits a moment for its copy.
 */
function copyBoardsOf(
  before: unknown,
  workersUrl: string | undefined,
  projects: readonly ProjectWithSlug[],
): void {
  const cloud = usableCloud(platformCloudConfig({ cloud: cloudSectionSchema.safeParse(before).data }));
  if (!cloud || cloud.workersUrl === workersUrl) return;
  for (const project of projects) {
    const { slug } = project;
    if (isBoundToBrain(project, cloud.workersUrl) && hasArrived(slug))
      waitForCopy(slug, copySharedBoard(slug, cloud));
  }
}

async function sendWhatWaits(projects: readonly ProjectWithSlug[], cloud: CloudAccess): Promise<void> {
  for (const project of projects) {
    if (isBoundToBrain(project, cloud.workersUrl)) await sendLateCards(project.slug, cloud);
  }
}

/** Makes the running server use a changed setting. Never throws, because the change has already been stored. */
export async function configChanged(ctx: ServerContext, key: string, before: unknown): Promise<void> {
  for (const { keys, follow } of FOLLOWERS) {
    if (!keys.includes(key)) continue;
    try {
      await follow(ctx, before);
    } catch (error) {
      logFailure("config", `after the change of ${key}`, error);
    }
  }
}
