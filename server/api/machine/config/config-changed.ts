import { setGoogleOAuthClient } from "../../../integrations/mail/google-client.js";
import { logFailure } from "../../../lib/log.js";
import { isBoundToBrain } from "../../../store/projects/cloud-binding.js";
import type { ServerContext } from "../../context.js";
import { sendLateCards } from "../../project/cloud/late-cards.js";

interface Follower {
  keys: readonly string[];
  /** Called when the live configuration holds the new value. */
  follow(ctx: ServerContext): Promise<void> | void;
}

/** What else has to learn of a changed setting. Everything that reads its settings at the moment of use has not. */
const FOLLOWERS: readonly Follower[] = [
  {
    // A board was opened where the settings had it: on this machine or in the team cloud.
    keys: ["cloud"],
    async follow({ registry, evictBoardManager, getCloudConfig }) {
      const projects = await registry.listWithSlugs();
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

/** Does not wait: the change is stored, whatever comes of this. */
export function configChanged(ctx: ServerContext, key: string): void {
  for (const { keys, follow } of FOLLOWERS) {
    if (!keys.includes(key)) continue;
    Promise.resolve(ctx)
      .then(follow)
      .catch((error) => logFailure("config", `after the change of ${key}`, error));
  }
}
