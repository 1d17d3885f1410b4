import { createHash } from "node:crypto";
import type { ChipDraft, ChipPackage } from "../../../../common/cowork/chip-package.js";

/** Identifies the exact content of a package, because a test only counts for the content that it ran. */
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
