import { mkdir, readFile, rm } from "node:fs/promises";
import { dirname } from "node:path";
import { replaceFile } from "../../lib/atomic-write.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { getBrainBaseCloudPath } from "../../store/paths.js";
import { normalizeWorkersUrl } from "../../store/projects/cloud-binding.js";

const looks = new KeyedQueue();

/**
 * Forgets what a project's workspaces had in common with another organization's cloud. Taken for this one's, it would
 * make this cloud's texts look newer than what lies here, and they would replace it without a copy.
 */
export function keepBaseOfCloud(slug: string, workersUrl: string): Promise<void> {
  return looks.run(slug, async () => {
    const path = getBrainBaseCloudPath(slug);
    const address = normalizeWorkersUrl(workersUrl);
    const known = await readFile(path, "utf8").catch(() => "");
    if (known === address) return;
    // Without a name it is from before clouds were told apart, and the project has had no other since.
    if (known) await rm(dirname(path), { recursive: true, force: true });
    // Not written down, it is only looked at again.
    await mkdir(dirname(path), { recursive: true })
      .then(() => replaceFile(path, address))
      .catch(() => undefined);
  });
}
