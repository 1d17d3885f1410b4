import { KeyedQueue } from "../../lib/keyed-queue.js";
import { logFailure } from "../../lib/log.js";
import type { CloudAccess } from "../context.js";
import { brandFileFetcher } from "./brand-files.js";
import { currentBrand, currentOrgId } from "./current-brand.js";
import { type WriteBack, writeBrandFiles } from "./write-brand-files.js";

let last: WriteBack | null = null;
const queue = new KeyedQueue();

/** The last one of this process; null before the first. */
export function lastWriteBack(): WriteBack | null {
  return last;
}

export function forgetWriteBack(): void {
  last = null;
}

/** Writes the current brand for the agents, one brand after the other; null when that fails. */
export function writeBackCurrentBrand(cloud: CloudAccess | null): Promise<WriteBack | null> {
  // Taken now: by its turn the next organization's brand may be there, and a file must not get another one's mark.
  const wanted = {
    brand: currentBrand(),
    orgId: currentOrgId(),
    fetchFile: brandFileFetcher(cloud && { ...cloud }),
  };
  return queue.run("write-back", async () => {
    try {
      last = await writeBrandFiles(wanted);
      return last;
    } catch (error) {
      logFailure("brand", "write-back failed", error);
      return null;
    }
  });
}
