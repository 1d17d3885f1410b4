import { cloudSectionSchema } from "../../../../common/records/config.js";
import { setGoogleOAuthClient } from "../../../integrations/mail/google-client.js";
import { logFailure } from "../../../lib/log.js";
import { wait } from "../../../lib/wait.js";
import { platformCloudConfig, usableCloud } from "../../../store/cloud/platform-cloud-config.js";
import { isBoundToBrain } from "../../../store/projects/cloud-binding.js";
import type { ProjectWithSlug } from "../../../store/projects/project-registry.js";
import type { ServerContext } from "../../context.js";
import { copySharedBoard } from "../../project/cloud/copy-board.js";
import { expectLateCards, hasArrived, sendLateCards } from "../../project/cloud/late-cards.js";

const FRESH_COPY_MS = 5_000;

interface Follower {
  keys: readonly string[];
  /** Called when the live configuration holds the new value. `before`: what it held until now. */
  follow(ctx: ServerContext, before: unknown): Promise<void> | void;
}

/** What else has to learn of a changed setting. Everything that reads its settings at the moment of use has not. */
const FOLLOWERS: readonly Follower[] = [
  {
    // A board was opened where the settings had it: on this machine or in the team cloud.
    keys: ["cloud"],
    async follow({ registry, evictBoardManager, getCloudConfig }, before) {
      const projects = await registry.listWithSlugs();
      await copyBoardsOf(before, getCloudConfig()?.workersUrl, projects);
      expectLateCards();
      for (const { slug } of projects) await evictBoardManager(slug);
      const cloud = getCloudConfig();
      if (!cloud) return;
      for (const project of projects) {
        if (isBoundToBrain(project, cloud.workersUrl)) await sendLateCards(project.slug, cloud);
      }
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

/** From now on these boards are used as they were last read. What a silent cloud holds up is not waited for. */
async function copyBoardsOf(
  before: unknown,
  workersUrl: string | undefined,
  projects: readonly ProjectWithSlug[],
): Promise<void> {
  const cloud = usableCloud(platformCloudConfig({ cloud: cloudSectionSchema.safeParse(before).data }));
  if (!cloud || cloud.workersUrl === workersUrl) return;
  const left = projects.filter(
    (project) => isBoundToBrain(project, cloud.workersUrl) && hasArrived(project.slug),
  );
  const copies = Promise.allSettled(left.map(({ slug }) => copySharedBoard(slug, cloud)));
  await Promise.race([copies, wait(FRESH_COPY_MS, { unref: true })]);
}

/** Does not wait: the change is stored, whatever comes of this. */
export function configChanged(ctx: ServerContext, key: string, before: unknown): void {
  for (const { keys, follow } of FOLLOWERS) {
    if (!keys.includes(key)) continue;
    Promise.resolve(ctx)
      .then((live) => follow(live, before))
      .catch((error) => logFailure("config", `after the change of ${key}`, error));
  }
}
