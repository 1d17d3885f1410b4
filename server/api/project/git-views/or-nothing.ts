import { FolderNotTrustedError } from "../../../store/trust/folder-trust.js";

/** A repository in an odd state shows nothing instead of breaking a screen; one to be allowed first says so. */
export async function orNothing<T>(nothing: T, look: () => Promise<T>): Promise<T> {
  try {
    return await look();
  } catch (error) {
    if (error instanceof FolderNotTrustedError) throw error;
    return nothing;
  }
}
