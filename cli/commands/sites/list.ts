/*
 * Prints the deployed sites as TSV, narrowed to one status if the option is given; an empty string
 * counts as given and is compared like any other status.
 */
import { formatSitesTsv } from "../../../server/sites/registry/sites-tsv.js";
import { openContext } from "../../open-context.js";
import { fail } from "../../output.js";
import { openRegistry, readRegistry } from "./registry.js";

export async function listSites({ status }: { status?: string }): Promise<void> {
  try {
    const sites = await readRegistry(openRegistry(await openContext()));
    const shown = status === undefined ? sites : sites.filter((site) => site.status === status);
    process.stdout.write(formatSitesTsv(shown));
  } catch (error) {
    fail(error);
  }
}
