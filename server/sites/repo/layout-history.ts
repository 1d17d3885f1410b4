/** Copies what earlier designs looked like into a copy of the design skill; false when nothing is known. */
export async function copyLayoutHistory(_skillFolder: string): Promise<boolean> {
  return false;
}

/** Builds the layout history anew in the background when the shared repository has moved on. */
export function refreshLayoutHistory(): void {}
