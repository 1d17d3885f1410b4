import { randomUUID } from "node:crypto";
import { setTimeout as wait } from "node:timers/promises";
import { truncateText } from "../../../common/truncate-text.js";
import { isOfEarlierServer } from "../../lib/fresh.js";
import type { CoworkContext } from "../context.js";
import { runForItem, startTrackedRun } from "../items/tracked-run.js";
import { requireStudio } from "../marketing/media/media-services.js";

type Context = Pick<CoworkContext, "getCoworkerStore" | "isClosing" | "planMedia">;

export interface AssetRequest {
  cartridgeId: string;
  /** The name that users see, such as "Image". A cartridge is a kind of file that the design studio can make. */
  label: string;
  /** The extension of the file that the cartridge creates. */
  outExt: string;
  args: Record<string, string>;
  /** The names of the user's pictures, by argument. The pictures themselves are in `args`. */
  pictures: Record<string, string>;
}

interface StudioJob {
  jobId: string;
  cartridgeId: string;
}

export const LOST_ASSET = "The server restarted, so this job is no longer tracked.";

const TITLE_LENGTH = 80;
/** Films take the longest, and a job may wait in a queue. The result is already paid for, so we wait for hours. */
const TIMES = { timeoutMs: 6 * 60 * 60_000, pollMs: 2_000 };
/**
 * How long to wait for the studio after a start of the server, because the organization's connections aren't available
 * at once.
 */
const STUDIO_PATIENCE_MS = 5 * 60_000;
const STUDIO_POLL_MS = 5_000;

/**
 * Lets the design studio create something. That costs money, so the result is kept on an item, even if the window is
 * closed.
 */
export async function generateAsset(ctx: Context, { args, ...request }: AssetRequest) {
  const { cartridgeId, label, outExt, pictures } = request;
  // Ask the studio first. If it refuses, no item is created, and the form stays as it is.
  const studioJobId = await requireStudio(ctx).create(cartridgeId, args);
  const typed = Object.entries(args).filter(([name]) => !Object.hasOwn(pictures, name));
  const prompt = args.prompt?.trim() ?? "";
  return startTrackedRun(ctx, {
    type: "studio",
    title: truncateText(prompt, TITLE_LENGTH) || label,
    input: { kind: "studio-asset", cartridgeId, outExt, prompt, studioJobId },
    request: { ...request, args: Object.fromEntries(typed) },
    work: (report) => follow(ctx, { jobId: studioJobId, cartridgeId }, report),
  });
}

async function follow(ctx: Context, job: StudioJob, report: (line: string) => void) {
  const assetUrl = await requireStudio(ctx).follow(job, TIMES, report);
  return { assetUrl };
}

/** Continues waiting for studio jobs that were running when the last server stopped. */
export async function resumeAssets(ctx: Context, serverStart: Date): Promise<void> {
  const items = await ctx.getCoworkerStore();
  for (const { id, kind, status, input, updatedAt } of await items.readAll()) {
    if (kind !== "tracked-run" || status !== "working") continue;
    const { studioJobId, cartridgeId = "" } = input;
    if (!studioJobId || !isOfEarlierServer(updatedAt, serverStart)) continue;
    const jobId = randomUUID();
    await items.update(id, { input: { ...input, jobId } });
    const work = async (report: (line: string) => void) => {
      await waitForStudio(ctx);
      return follow(ctx, { jobId: studioJobId, cartridgeId }, report);
    };
    void runForItem(ctx, id, jobId, { work });
  }
}

async function waitForStudio(ctx: Context): Promise<void> {
  const deadline = Date.now() + STUDIO_PATIENCE_MS;
  while ("error" in ctx.planMedia.resolveStudio() && Date.now() < deadline && !ctx.isClosing) {
    await wait(STUDIO_POLL_MS, undefined, { ref: false });
  }
}
