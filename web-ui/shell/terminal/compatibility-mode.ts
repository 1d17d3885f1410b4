/** Safari. There the GPU renderer draws wrongly, and rows stay behind after scrolling. */
export function isCompatibilityMode(userAgent: string = globalThis.navigator?.userAgent ?? ""): boolean {
  return /^((?!chrome|android).)*safari/i.test(userAgent);
}
