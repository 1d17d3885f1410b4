import { designOutputDir } from "../../../common/designs/slugs.js";
import { oneLine } from "../../../common/one-line.js";
import type { Card } from "../../../common/records/board.js";
import type { DeployedSite } from "../../../common/records/deployed-site.js";

const BUILD_IS_HERE = "This site's CURRENT build is already in this worktree at ";

/**
 * Returns the fields that a copy of an update card needs, because its prompt refers to them. Null for any other card.
 */
export function siteOfUpdate(card: Readonly<Card>): Partial<Card> | null {
  const { siteId, dnaOutputSlug, dnaRepoPath, prompt } = card;
  return siteId && prompt.includes(BUILD_IS_HERE) ? { siteId, dnaOutputSlug, dnaRepoPath } : null;
}

/** Returns the prompt for an agent that changes a live website. */
export function siteUpdatePrompt(
  { name, clientSlug, liveUrl }: Pick<DeployedSite, "name" | "clientSlug" | "liveUrl">,
  request: string,
  documents: readonly string[],
  outputSlug: string,
): string {
  const folder = `${designOutputDir(outputSlug)}/`;
  const instruction = request.trim();
  return [
    `Update the live website for ${oneLine(name)} (client slug: ${oneLine(clientSlug ?? "")}).`,
    `${BUILD_IS_HERE}\`${folder}\`. Revise that build in place.`,
    `Every file you change is under \`${folder}\`. Nothing outside it belongs to this site.`,
    "Do NOT generate a new site, do not restyle pages you were not asked to change, and do not delete",
    "pages or assets that the request does not mention.",
    ...(liveUrl ? ["", `Live site: ${oneLine(liveUrl)}`] : []),
    "",
    "What the client asked for:",
    ...(instruction ? [instruction] : []),
    ...(documents.length > 0 ? ["", "The client's documents are in this worktree:"] : []),
    ...documents.map((path) => `- ${path}`),
  ].join("\n");
}
