import { RpcError } from "../../../lib/rpc-error.js";
import { requireCloudConnection, unreadableAnswer } from "../../../store/cloud/cloud-api.js";
import { cloudFetch, jsonRequest, withSilenceLimit } from "../../../store/cloud/cloud-fetch.js";
import { ORG_NOT_SET_UP_MESSAGE } from "../../../store/cloud/feature-gates.js";
import type { CoworkContext } from "../../context.js";

const PDF_LIMIT_MS = 90_000;

/** A page as the team cloud prints it. */
export async function planPdf(
  ctx: Pick<CoworkContext, "getCloudConfig" | "planMedia">,
  { html }: { html: string },
): Promise<{ pdfBase64: string }> {
  const cloud = requireCloudConnection(ctx);
  return withSilenceLimit(async (signal) => {
    const request = { ...jsonRequest("POST", { html }), signal };
    const response = await cloudFetch(cloud, `${cloud.baseUrl}/api/pdf`, request);
    if (response.status === 409) throw new RpcError("PRECONDITION_FAILED", ORG_NOT_SET_UP_MESSAGE);
    if (!response.ok) throw await ctx.planMedia.brainResponseError("PDF render", cloud, response);
    const pdf = Buffer.from(await response.arrayBuffer());
    // A sign-in page of some network in between also comes with status 200.
    if (!pdf.subarray(0, 1024).includes("%PDF")) throw unreadableAnswer();
    return { pdfBase64: pdf.toString("base64") };
  }, PDF_LIMIT_MS);
}
