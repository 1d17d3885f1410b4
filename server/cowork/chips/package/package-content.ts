import { createHash } from "node:crypto";
import type { ChipDraft, ChipPackage } from "../../../../common/cowork/chip-package.js";

/**
 * Returns a hash of a package's content. A test run stores it, because the test only counts until the content changes.
 */
export function packageHash(pkg: ChipPackage): string {
  const { id, label, family, description, tools, dependsOn, sample, files } = pkg;
  const ordered = { id, label, family, description, tools, dependsOn, sample, files };
  return createHash("sha256").update(JSON.stringify(ordered)).digest("hex");
}

export function chipDraftBody(pkg: ChipPackage, newChip: boolean): ChipDraft {
  const { label, family, description, tools, dependsOn, sample, files } = pkg;
  return {
    record: { family, groupId: null, label, description },
    files,
    sample,
    tools,
    dependsOn,
    newChip,
  };
}
