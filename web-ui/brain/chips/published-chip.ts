import { CHIP_FAMILIES } from "../../../common/cowork/chip-package.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import type { Submission } from "./read-chip.js";

/** Makes a query reload each time it is shown, because a reviewer has to see what the registry has at this moment. */
export const alwaysFresh = { ...cloudRead, refetchOnMount: "always" } as const;

/**
 * Finds the published chip that a submission would replace. Submissions don't name their family, so this searches all
 * families.
 */
export function usePublishedChip({ capabilityId, publishedVersion }: Submission) {
  const lists = rpc.useQueries((read) =>
    publishedVersion
      ? CHIP_FAMILIES.map(({ id: family }) => read.capabilities.library({ family }, alwaysFresh))
      : [],
  );
  const chip = lists.flatMap(({ data }) => data?.capabilities ?? []).find(({ id }) => id === capabilityId);
  return {
    /** Undefined until all lists are read. Null if none of them contains the chip. */
    chip: chip ?? (lists.every(({ data }) => data) ? null : undefined),
    isNewest: lists.every(({ isSuccess, isFetching }) => isSuccess && !isFetching),
    failed: lists.find(({ isError }) => isError),
  };
}
