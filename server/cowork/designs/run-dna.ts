import type { BuildType, DesignBrief, ExampleMode, PaletteIntent } from "../../../common/designs/brief.js";
import { BRIEF_FILE_RE } from "../../../common/designs/uploads.js";
import type { ClientBrand } from "../../../common/records/brand.js";
import type { CoworkerItem } from "../../../common/records/cowork.js";
import { DESIGN_BASE_BRANCH } from "../../agents/git/refs.js";
import { createItemCard, type ItemCard } from "../../agents/session/start-item-card.js";
import { startSession } from "../../agents/session/start-session.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import { getBrandProfile } from "../brand/client-brands.js";
import type { CoworkContext } from "../context.js";

export interface DnaRequest {
  projectName: string;
  /** The client that the design is for. It will also be published for this client. */
  clientSlug?: string | undefined;
  domain: string;
  competitors: string[];
  brandDescription: string;
  brandVision: string;
  future?: string | undefined;
  buildType: BuildType;
  paletteIntent?: PaletteIntent | undefined;
  exampleUploadId?: string | undefined;
  /** The uploaded file's name, which the form shows if the user tries again. */
  exampleName?: string | undefined;
  exampleMode?: ExampleMode | undefined;
}

/**
 * Lets an agent create a design for a brand. If the agent can't be started, the item has the error. Also throws if the
 * user has to allow a folder first.
 */
export async function runDna(ctx: CoworkContext, request: DnaRequest): Promise<Readonly<CoworkerItem>> {
  const { projectName, buildType } = request;
  const type = buildType === "website" ? "" : ` (${buildType})`;
  const title = `\u{1F3A8} ${projectName}${type}`;
  const items = await ctx.getCoworkerStore();
  const item = await items.create({ type: "dna", title, input: request });
  try {
    await startSession(ctx, await createDesignCard(ctx, request, item));
    return (await items.get(item.id)) ?? item;
  } catch (error) {
    const reason = errorMessage(error);
    logWarning("coworker.runDna", `failed: ${reason}`);
    const failure = { status: "failed", error: reason || "Could not start the design session" };
    const failed = await items.update(item.id, failure);
    // Pass this on, because the page then asks the user to allow the folder.
    if (error instanceof FolderNotTrustedError) throw error;
    return failed;
  }
}

async function createDesignCard(
  ctx: CoworkContext,
  request: DnaRequest,
  { id, title }: Readonly<CoworkerItem>,
): Promise<ItemCard> {
  const { newDesigns } = ctx;
  const slug = await newDesigns.ensureProject();
  const brief = await briefOf(ctx, request);
  return newDesigns.withOutputSlug(request.projectName, async (outputSlug) =>
    createItemCard(ctx, {
      slug,
      card: {
        title,
        prompt: await newDesigns.sessionPrompt(brief, outputSlug),
        baseRef: DESIGN_BASE_BRANCH,
        model: "opus",
        effort: "high",
        skills: ["dna"],
        autoCommit: true,
        dnaOutputSlug: outputSlug,
        previewClientSlug: request.clientSlug?.trim() || undefined,
        dnaExampleUploadId: request.exampleUploadId,
      },
      item: id,
      checkStored(card) {
        if (card.dnaOutputSlug === outputSlug) return;
        throw new RpcError(
          "PRECONDITION_FAILED",
          "The team board did not store this design's folder. Ask whoever runs your team's cloud to bring it up to date, then try again.",
        );
      },
    }),
  );
}

/**
 * Reads a client's brand profile. Null if that fails, because the request already contains what the form shows of the
 * profile.
 */
async function profileOf(ctx: CoworkContext, clientSlug: string): Promise<ClientBrand | null> {
  const cloud = ctx.getCloudConfig();
  return cloud
    ? getBrandProfile(cloud, clientSlug.trim()).catch((error: unknown) => {
        logWarning("coworker.runDna", `the profile of ${clientSlug} is missing: ${errorMessage(error)}`);
        return null;
      })
    : null;
}

async function briefOf(ctx: CoworkContext, request: DnaRequest): Promise<DesignBrief> {
  const { projectName: _, clientSlug, exampleName: __, exampleUploadId, ...brief } = request;
  const [profile, upload, recentSelections] = await Promise.all([
    clientSlug ? profileOf(ctx, clientSlug) : null,
    exampleUploadId ? ctx.designs.resolveStoredUpload(exampleUploadId) : null,
    ctx.newDesigns.recentSelections(),
  ]);
  return {
    ...brief,
    ...(profile?.tone && { tone: profile.tone }),
    ...(profile?.target_audience && { targetAudience: profile.target_audience }),
    hasExample: exampleUploadId !== undefined,
    hasBrief: upload !== null && BRIEF_FILE_RE.test(upload.name),
    recentSelections,
  };
}
