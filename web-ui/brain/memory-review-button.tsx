/** Leads to the memories that wait for review. */
export function MemoryReviewButton(_: { count: number }) {
  return null;
}
