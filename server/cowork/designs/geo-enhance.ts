import { join } from "node:path";
import { type GeoResult, geoEditorPrompt, meetsGeoGrade } from "../../../common/designs/geo.js";
import { answerOf } from "../../agents/agent/claude-answer.js";
import { runHeadlessClaude } from "../../agents/agent/headless-claude.js";
import { cardDesignOutputPath } from "../../agents/designs/design-output.js";
import { entryExists } from "../../lib/file-there.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { CoworkContext } from "../context.js";

const EDITOR_LIMIT_MS = 180_000;
/** The agent may only use the site's folder, because the pages may contain text by strangers. */
const EDITOR_TOOLS = ["Read", "Write", "Edit", "Glob"].map((tool) => `${tool}(./**)`);

export interface GeoEnhancement {
  /** Whether the agent was asked to change the site. False if the site was already good enough. */
  applied: boolean;
  before: GeoResult;
  after: GeoResult;
}

/**
 * Lets an agent add what AI answer engines miss in a card's site, unless the site already has the grade `minGrade`.
 * Throws if the site is missing or can't be scored, or if the agent fails.
 */
export async function geoEnhance(
  ctx: CoworkContext,
  { cardId, minGrade }: { cardId: string; minGrade: string },
  edit = runHeadlessClaude,
): Promise<GeoEnhancement> {
  const site = await siteOf(ctx, cardId);
  if (!site) throw new RpcError("BAD_REQUEST", "No generated site for that card.");
  const detector = await ctx.geo.findDetector();
  if (!detector)
    throw new RpcError("PRECONDITION_FAILED", "GEO detector not found (dna skill not installed).");
  const before = await ctx.geo.check(detector, site);
  if (!before) throw new RpcError("INTERNAL_SERVER_ERROR", "Could not score the site.");
  if (meetsGeoGrade(before, minGrade)) return { applied: false, before, after: before };
  const { system, user } = geoEditorPrompt(before, site);
  answerOf(await edit(system, user, EDITOR_LIMIT_MS, { cwd: site, tools: EDITOR_TOOLS }));
  return { applied: true, before, after: (await ctx.geo.check(detector, site)) ?? before };
}

/** Returns the folder with the design's first page. Null if there is none. */
async function siteOf(ctx: CoworkContext, cardId: string): Promise<string | null> {
  const board = await ctx.getBoardManager(await ctx.newDesigns.ensureProject());
  const slug = (await board.getCard(cardId))?.dnaOutputSlug;
  const folder = await cardDesignOutputPath(cardId, slug).catch(() => null);
  if (!folder) return null;
  const site = await ctx.geo.siteFolder(folder, slug);
  return (await entryExists(join(site, "index.html"))) ? site : null;
}
