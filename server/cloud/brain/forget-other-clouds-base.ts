import { mkdir, readFile, rm } from "node:fs/promises";
import { dirname } from "node:path";
import { replaceFile } from "../../lib/atomic-write.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { getBrainBaseCloudPath } from "../../store/paths.js";
import { normalizeWorkersUrl } from "../../store/projects/cloud-binding.js";

const checks = new KeyedQueue();

/**
 * Forgets what a project's workspaces had in common with another organization's cloud. Otherwise this cloud's texts
 * would look newer than the local ones, and replace them without a copy.
 */
export function forgetOtherCloudsBase(slug: string, workersUrl: string): Promise<void> {
  return checks.run(slug, async () => {
    const path = getBrainBaseCloudPath(slug);
    const address = normalizeWorkersUrl(workersUrl);
    const known = await readFile(path, "utf8").catch(() => "");
    if (known === address) return;
    // Older versions of Plenara stored no address. Then assume that the project has always used this cloud.
    if (known) await rm(dirname(path), { recursive: true, force: true });
    // If this fails, the next sync tries it again.
    await mkdir(dirname(path), { recursive: true })
      .then(() => replaceFile(path, address))
      .catch(() => undefined);
  });
}
