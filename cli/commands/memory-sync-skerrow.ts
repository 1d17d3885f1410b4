/*
 * Sends one project's .skerrow notes to the team memory, then tells how much of that memory is
 * still waiting to be processed. The project must have a folder on this machine and be synced to
 * the cloud before anything is sent.
 */
import { MemoryCloudClient } from "../../server/cloud/memory/memory-cloud-client.js";
import { syncSkerrow } from "../../server/cloud/skerrow/sync-skerrow.js";
import { errorMessage } from "../../server/lib/log.js";
import { findProject } from "../find-project.js";
import { openContext } from "../open-context.js";
import { fail, oneLine, print, printError } from "../output.js";

/** Sends the notes that agents took in one project to the team's memory. */
export async function syncSkerrowOfProject({ slug: key }: { slug: string }): Promise<void> {
  const ctx = await openContext();
  const cloud = ctx.getCloudConfig();
  if (!cloud) return print("Cloud sync is not configured. Enable it in Settings → Connections → Voxbury.");
  const project = await findProject(key, await ctx.registry.listWithSlugs());
  // From here on the project's own slug is used, as the user may have typed another form of it.
  const { slug } = project;
  if (!project.repoPath) return fail(`Project "${key}" has no repoPath set`);
  if (!project.cloudSynced) return fail(`Project "${key}" is not synced to this Voxbury.`);

  const result = await syncSkerrow({ slug, repoPath: project.repoPath, cloud });
  const { total, sent, enqueued, deduped, skipped, error } = result;
  // The order matters. An error comes first, because some snippets may have been sent before it.
  // An unchanged project comes before an empty one, so a skipped sync is never reported as having
  // no notes.
  if (error)
    fail(`.skerrow sync for ${slug} FAILED: ${error} (${sent}/${total} snippets reached the server)`);
  else if (skipped)
    print(`.skerrow for ${slug} unchanged since the last sync (${total} snippets). Nothing sent.`);
  else if (total === 0) print(`No .skerrow knowledge found for ${slug}. Nothing to sync.`);
  else
    print(
      `Synced .skerrow for ${slug}: ${sent}/${total} snippets sent, ${enqueued} queued for extraction, ${deduped} already known.`,
    );
  // Has its own try, because the sync is finished by now. A failure here is printed but doesn't
  // turn the sync into a failed one.
  try {
    const backlog = await new MemoryCloudClient(cloud).backlog(slug);
    if (backlog.pending > 0)
      print(
        `${backlog.pending} of ${backlog.total} episodes still awaiting extraction. Search results stay incomplete until that clears.`,
      );
  } catch (reason) {
    printError(oneLine(`Could not read the extraction backlog: ${errorMessage(reason)}`));
  }
}
