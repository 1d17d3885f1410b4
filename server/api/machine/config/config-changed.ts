import { cloudSectionSchema } from "../../../../common/records/config.js";
import { setGoogleOAuthClient } from "../../../integrations/mail/google-client.js";
import { logFailure } from "../../../lib/log.js";
import { waitForCopy } from "../../../store/board/shared-board-here.js";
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
   * Called when the live configuration holds the new value. `before`: what it held until now. Whoever changed the setting
   * waits for this, so that all they do next goes by the new one.
   */
  follow(ctx: ServerContext, before: unknown): Promise<void> | void;
}

/** What else has to learn of a changed setting. Everything that reads its settings at the moment of use has not. */
const FOLLOWERS: readonly Follower[] = [
  {
    // A board was opened where the settings had it: on this machine or in the team cloud.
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

/** From now on these boards are used as they were last read, so they wait a moment for a fresh copy. */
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

/** Fails never: the change is stored, whatever comes of this. */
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
