import { KeyedQueue } from "../../lib/keyed-queue.js";
import { logFailure } from "../../lib/log.js";
import type { CloudAccess } from "../context.js";
import { brandFileFetcher } from "./brand-files.js";
import { currentBrand, currentOrgId } from "./current-brand.js";
import { type WriteBack, writeBrandFiles } from "./write-brand-files.js";

let last: WriteBack | null = null;
const queue = new KeyedQueue();

/** Returns the result of this process's last write. Null before the first one. */
export function lastWriteBack(): WriteBack | null {
  return last;
}

export function forgetWriteBack(): void {
  last = null;
}

/** Writes the current brand to the files that agents read. Calls wait for each other. Null if writing fails. */
export function writeBackCurrentBrand(cloud: CloudAccess | null): Promise<WriteBack | null> {
  // Read these now. While this call waits for its turn, the user may switch to another organization, and a file would
  // then be marked as the wrong organization's.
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
