/** Whether this is Safari. There, the GPU renderer draws incorrectly, and old rows remain after scrolling. */
export function isCompatibilityMode(userAgent: string = globalThis.navigator?.userAgent ?? ""): boolean {
  return /^((?!chrome|android).)*safari/i.test(userAgent);
}
