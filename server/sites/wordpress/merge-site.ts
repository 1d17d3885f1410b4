import { SITE_LOGIN, type WordpressSiteEntry } from "../../../common/records/wordpress-site.js";
import { mergeEdits } from "../../lib/edits/merge-edits.js";
import { RpcError } from "../../lib/rpc-error.js";

/**
 * Returns the stored site with what the user has changed in its form. Passwords aren't compared: a new one is saved,
 * and a missing one keeps the stored one.
 */
export async function mergeSite(
  stored: readonly WordpressSiteEntry[],
  entry: WordpressSiteEntry,
  began: object,
): Promise<WordpressSiteEntry> {
  const known = stored.find(({ id }) => id === entry.id);
  if (!known) throw new RpcError("NOT_FOUND", "This site was removed in the meantime. Nothing was saved.");
  const { password: _, wpAppPassword: __, ...shown } = known;
  return mergeEdits<WordpressSiteEntry>(shown, entry, began, { together: SITE_LOGIN });
}
