import type { AppConfig } from "../../../common/records/config.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { DESIGN_DNA_PROJECT_NAME } from "../../../common/team-project.js";
import { withoutTrailingSlashes } from "../../../common/without-end.js";
import { errorMessage, log, logWarning } from "../../lib/log.js";
import { aList } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import { platformCloudConfig, usableCloud } from "../../store/cloud/platform-cloud-config.js";
import type { CloudAccess } from "../../store/context.js";
import { isCoworkRepo } from "../../store/cowork/cowork-cards.js";
import { changeMeta, readProjects } from "../../store/projects/project-metas.js";

const LIST_LIMIT_MS = 5_000;
/** Limits for sending cards. They are short, because the server's start waits until the cards are sent. */
const PUSH_TIMES = { silenceLimitMs: 5_000, retryBaseMs: 400 };

/**
 * The names of projects that the program creates itself. These join the team cloud without asking the user, and so does
 * Cowork's project, which is recognised by its folder.
 */
const BUILT_IN_PROJECTS = [DESIGN_DNA_PROJECT_NAME, "WordPress Deploys"];

const isBuiltIn = ({ name, repoPath }: Pick<ProjectMeta, "name" | "repoPath">) =>
  isCoworkRepo(repoPath) || BUILT_IN_PROJECTS.includes(name);

/**
 * Updates this machine's records of which projects are in the team cloud, and sends cards that the cloud lacks. The
 * server's start waits for this, because the records decide which board a project shows. A project that the cloud
 * doesn't list keeps its record. Otherwise its old board on this machine would be shown, and cards would seem to be
 * lost.
 */
export async function backfillCloudProjects(config: AppConfig): Promise<void> {
  const cloud = usableCloud(platformCloudConfig(config));
  const listed = cloud && (await listedSlugs(cloud));
  if (!listed) return;
  const identity = withoutTrailingSlashes(cloud.workersUrl);
  for (const project of await readProjects().catch(() => [])) {
    const { slug, cloudSynced, cloudBrain } = project;
    if (cloudBrain && cloudBrain !== identity) continue;
    const isListed = listed.has(slug);
    if (cloudSynced === undefined && isListed && isBuiltIn(project)) {
      await attachProject(slug, cloud, identity);
    } else if (cloudSynced && isListed && !cloudBrain) {
      await changeMeta(slug, (meta) => {
        meta.cloudBrain = identity;
      }).catch(() => undefined);
    }
    if (cloudSynced && isListed) {
      const { sendLateCards } = await import("../../api/project/cloud/late-cards.js");
      await sendLateCards(slug, cloud, PUSH_TIMES);
    }
  }
}

/** Uploads a project's cards and, once the cloud has all of them, attaches the project to it. */
async function attachProject(slug: string, cloud: CloudAccess, identity: string): Promise<void> {
  try {
    await pushStrandedCards(slug, cloud);
    await changeMeta(slug, (meta) => {
      meta.cloudSynced = true;
      meta.cloudBrain = identity;
    });
  } catch (error) {
    logWarning("backfill", `attaching ${slug} failed: ${errorMessage(error)}`);
  }
}

/**
 * Uploads cards that were created on this machine before the project was attached. Throws if the cloud still lacks any
 * of them.
 */
export async function pushStrandedCards(slug: string, cloud: CloudAccess): Promise<void> {
  const { pushLocalBoard } = await import("../../store/board/push-board.js");
  const pushed = await pushLocalBoard(slug, cloud, { times: PUSH_TIMES });
  const { cards, cardsCreated, cardsAlreadyThere, failures } = pushed;
  const arrived = cardsCreated + cardsAlreadyThere;
  if (arrived > 0) log("backfill", `pushed ${arrived}/${cards} stranded cards for ${slug}`);
  if (failures.length > 0) throw new Error(failures.join("; "));
}

/** Returns the slugs of the cloud's projects. Null if the cloud doesn't send a list. */
async function listedSlugs(cloud: CloudAccess): Promise<Set<unknown> | null> {
  try {
    const projects = await askCloud(cloud, "/api/projects", aList(), { silenceMs: LIST_LIMIT_MS });
    return new Set(projects.map((project) => Reflect.get(Object(project), "slug")));
  } catch {
    return null;
  }
}
