/*
 * Connects the local removal of the old tool with the team cloud. It hands `removeSkerrow` the
 * callbacks that migrate the project's knowledge and check that it arrived, then cleans the
 * CLAUDE.md files kept in the cloud. The callbacks report trouble by throwing, which the local
 * removal turns into a refusal. The shared files are changed just when the local part was applied
 * or had nothing to do.
 */
import { join } from "node:path";
import { errorMessage } from "../../lib/log.js";
import { isRefusal } from "../../store/cloud/cloud-error.js";
import type { CloudAccess, StoreContext } from "../../store/context.js";
import { getBrainFile, listRemoteBrain, putBrainFile } from "../brain/brain-files.js";
import { MemoryCloudClient } from "../memory/memory-cloud-client.js";
import { migrateSkerrowData } from "./migrate-skerrow.js";
import { type LocalRemoval, removeSkerrow } from "./remove-skerrow.js";
import { skerrowSectionLines } from "./skerrow-texts.js";

export const NO_CLOUD_MESSAGE =
  "Cloud sync is not configured, so this project's knowledge has nowhere to migrate to. Removing Skerrow now would only delete it.";

export interface SkerrowRemoval {
  slug: string;
  repoPath: string;
  /** Whether to remove anything. Otherwise the result only says what would be removed. */
  apply: boolean;
  cloud: CloudAccess | null;
  setSyncSkerrowOff(): Promise<void>;
}

export interface SharedClaudeMd {
  scanned: number;
  cleaned: string[];
  leftAlone: string[];
  failed: { path: string; reason: string }[];
}

export interface SkerrowRemovalResult extends LocalRemoval {
  /** The result for the CLAUDE.md files in the team cloud. Null without a team cloud. */
  sharedBrain: SharedClaudeMd | null;
}

/** Sends the knowledge of the old memory tool to the team cloud, and then removes the tool from the project. */
export async function removeSkerrowForProject(
  ctx: Pick<StoreContext, "registry">,
  { slug, repoPath, apply, cloud, setSyncSkerrowOff }: SkerrowRemoval,
): Promise<SkerrowRemovalResult> {
  // Stops before anything is read or sent. A preview goes on without a cloud.
  if (apply && !cloud) throw new Error(NO_CLOUD_MESSAGE);
  const local = await removeSkerrow({
    slug,
    repoPath,
    apply,
    setSyncSkerrowOff,
    migrate: () => migrateProject(ctx, repoPath, cloud),
    verify: () => countMemories(slug, cloud),
  });
  if (!cloud) return { ...local, sharedBrain: null };
  // If the removal was refused, the tool is still in use, so the cloud's CLAUDE.md files must keep its section.
  const isDone = local.applied || local.nothingToDo;
  // Runs for a preview or a refused removal too, but then just reports which files hold the
  // section.
  const sharedBrain = await cleanSharedClaudeMd({
    apply: apply && isDone,
    list: async () => (await listRemoteBrain(slug, cloud)).map(({ key }) => key),
    get: (key) => getBrainFile(slug, key, cloud),
    put: (key, text) => putBrainFile(slug, key, text, cloud),
  });
  return { ...local, sharedBrain };
}

/**
 * Migrates this one folder and throws unless each snippet is accounted for, since the folder is
 * deleted afterwards.
 */
async function migrateProject(
  ctx: Pick<StoreContext, "registry">,
  repoPath: string,
  cloud: CloudAccess | null,
): Promise<{ snippets: number; refused: number }> {
  const skerrowDirs = [join(repoPath, ".skerrow")];
  // A project that opted out is included as well, because its texts would otherwise be deleted
  // without having been sent.
  const { outcomes } = await migrateSkerrowData(ctx, {
    apply: true,
    skerrowDirs,
    includeOptedOut: true,
    cloud,
  });
  const outcome = outcomes[0];
  if (!outcome) throw new Error("the migration did not process this project's .skerrow directory");
  const { error, excluded, excludeReason, skipped, sent, refused, totalSnippets } = outcome;
  if (error) throw new Error(`pushing .skerrow knowledge failed: ${error}`);
  if (excluded) throw new Error(`the migration excluded this project: ${excludeReason}`);
  // Of 10 snippets, 8 sent and 2 refused pass, and 8 is returned. With 7 sent and 2 refused it
  // throws. A skipped folder has sent nothing in this run, so the sum isn't checked for it.
  if (!skipped && sent + refused !== totalSnippets)
    throw new Error(`only ${sent} of ${totalSnippets} snippets were pushed`);
  return { snippets: totalSnippets - refused, refused };
}

/**
 * Reads back from the cloud instead of relying on the migration's own counts. An answer without a
 * list counts as 0, on which `removeSkerrow` refuses to go on.
 */
async function countMemories(slug: string, cloud: CloudAccess | null): Promise<{ snippets: number }> {
  if (!cloud) throw new Error(NO_CLOUD_MESSAGE);
  try {
    const client = new MemoryCloudClient(cloud);
    const { memories } = await client.knowledge(slug, 1);
    return { snippets: Array.isArray(memories) ? memories.length : 0 };
  } catch (error) {
    // Reduces a refusal to its status. Other errors pass unchanged, and both keep the removal from
    // starting.
    throw isRefusal(error) ? new Error(`corpus returned ${error.status}`) : error;
  }
}

/**
 * The calls that the cleaning needs, already bound to one project and cloud, so that the cleaning
 * itself knows neither.
 */
interface SharedFiles {
  apply: boolean;
  list(): Promise<string[]>;
  get(key: string): Promise<string | null>;
  put(key: string, text: string): Promise<unknown>;
}

/**
 * Removes the tool's section from the CLAUDE.md files in the team cloud. Otherwise the next sync would bring it back.
 */
export async function cleanSharedClaudeMd({ apply, list, get, put }: SharedFiles): Promise<SharedClaudeMd> {
  const result: SharedClaudeMd = { scanned: 0, cleaned: [], leftAlone: [], failed: [] };
  let keys: string[];
  try {
    keys = await list();
  } catch (error) {
    // Returned instead of thrown, because the local removal may be done by now and its result must
    // still reach the caller.
    return { ...result, failed: [{ path: "_index", reason: errorMessage(error) }] };
  }
  // Takes "CLAUDE.md" and "docs/CLAUDE.md", but not "OLD-CLAUDE.md", since the name has to follow
  // a slash or start the key.
  for (const key of keys.filter((each) => /(?:^|\/)CLAUDE\.md$/.test(each))) {
    result.scanned += 1;
    try {
      const text = await get(key);
      const section = skerrowSectionLines(text ?? "");
      if (section.unsafe) result.leftAlone.push(`${key} (${section.unsafe})`);
      if (!section.removed) continue;
      if (apply) await put(key, section.text);
      // Reached after a successful `put`, or without one in a preview, where the list names the
      // files that would be cleaned.
      result.cleaned.push(key);
    } catch (error) {
      // One failing file is noted with its reason, and the loop goes on with the others.
      result.failed.push({ path: key, reason: errorMessage(error) });
    }
  }
  return result;
}
