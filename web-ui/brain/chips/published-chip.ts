import { CHIP_FAMILIES } from "../../../common/cowork/chip-package.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import type { Submission } from "./read-chip.js";

/** A reviewer's reading has to show what the registry has at this moment. */
export const asItIsNow = { ...cloudRead, refetchOnMount: "always" } as const;

/** A chip as people have it. Submissions don't tell their family, so all are looked through. */
export function usePublishedChip({ capabilityId, publishedVersion }: Submission) {
  const lists = rpc.useQueries((read) =>
    publishedVersion
      ? CHIP_FAMILIES.map(({ id: family }) => read.capabilities.library({ family }, asItIsNow))
      : [],
  );
  const chip = lists.flatMap(({ data }) => data?.capabilities ?? []).find(({ id }) => id === capabilityId);
  return {
    /** Undefined until it is known, null when no list has it. */
    chip: chip ?? (lists.every(({ data }) => data) ? null : undefined),
    isNewest: lists.every(({ isSuccess, isFetching }) => isSuccess && !isFetching),
    failed: lists.find(({ isError }) => isError),
  };
}
