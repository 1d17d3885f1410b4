/*
 * Connects a site from the WordPress registry with the list of deployed sites. The site is looked
 * up first, so an unknown one fails before anything is written to the list. An existing entry is
 * then searched by the site's id, not by its name, so running the command again with a new name
 * updates that entry.
 */
import { errorMessage } from "../../../server/lib/log.js";
import { findWordpressRow, wordpressRow } from "../../../server/sites/registry/seed-sites.js";
import { findWordpressSite } from "../../../server/sites/wordpress/wordpress-sites.js";
import { openContext } from "../../open-context.js";
import { fail, oneLine, print } from "../../output.js";
import { explain, openRegistry, readRegistry } from "./registry.js";

interface Link {
  site: string;
  name: string;
  client: string;
  liveUrl?: string;
}

/**
 * Adds a WordPress site to the list of deployed sites, or updates its entry. Without `liveUrl`, a live site stays live.
 */
export async function linkWordpressSite({ site, name, client, liveUrl }: Link): Promise<void> {
  try {
    const ctx = await openContext();
    const registry = openRegistry(ctx);
    const entry = await findWordpressSite(ctx.config, site).catch((error: unknown) => {
      throw new Error(`Failed to read the WordPress site registry: ${errorMessage(error)}`);
    });
    if (!entry)
      throw new Error(
        `No WordPress site "${site}" in the site registry. Add it in Settings → Connections → WordPress first.`,
      );
    const row = wordpressRow({ name, clientSlug: client, wpSiteId: site, liveUrl });
    const known = findWordpressRow(await readRegistry(registry), site);
    if (known) {
      // `liveUrl` and `status` are sent together or not at all. Without a URL the update leaves
      // out both, so the entry isn't set back to the status of a row that has no URL.
      const changes = {
        name,
        clientSlug: client,
        ...(row.liveUrl && { liveUrl: row.liveUrl, status: row.status }),
      };
      await registry.update(known.id, changes).catch(explain("Failed to update site"));
      // If no status was sent, `row.status` would be misleading, so the message shows the one that
      // the entry had before.
      const status = row.liveUrl ? row.status : known.status;
      print(oneLine(`Updated ${name} (${known.id}), status: ${status}.`));
    } else {
      await registry.create(row).catch(explain("Failed to create site"));
      print(oneLine(`Linked ${name}, status: ${row.status}.`));
    }
  } catch (error) {
    fail(error);
  }
}
