import { designOutputDir } from "../../../common/designs/slugs.js";
import type { DeployedSite } from "../../../common/records/deployed-site.js";

/** What the agent is told that changes a live website. */
export function siteUpdatePrompt(
  { name, clientSlug, liveUrl }: Pick<DeployedSite, "name" | "clientSlug" | "liveUrl">,
  request: string,
  documents: readonly string[],
  outputSlug: string,
): string {
  const folder = `${designOutputDir(outputSlug)}/`;
  const wish = request.trim();
  return [
    `Update the live website for ${name} (client slug: ${clientSlug ?? ""}).`,
    `This site's CURRENT build is already in this worktree at \`${folder}\`. Revise that build in place.`,
    `Every file you change is under \`${folder}\`. Nothing outside it belongs to this site.`,
    "Do NOT generate a new site, do not restyle pages you were not asked to change, and do not delete",
    "pages or assets that the request does not mention.",
    ...(liveUrl ? ["", `Live site: ${liveUrl}`] : []),
    "",
    "What the client asked for:",
    ...(wish ? [wish] : []),
    ...(documents.length > 0 ? ["", "The client's documents are in this worktree:"] : []),
    ...documents.map((path) => `- ${path}`),
  ].join("\n");
}
