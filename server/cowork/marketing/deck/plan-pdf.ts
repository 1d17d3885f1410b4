/*
 * Sends the HTML of a page to the team cloud and returns the printed PDF as base64, after checking
 * that the answer looks like a PDF.
 */
import { RpcError } from "../../../lib/rpc-error.js";
import { FILE } from "../../../store/cloud/answer-shapes.js";
import { askCloud } from "../../../store/cloud/ask-cloud.js";
import { failureOf, isRefusal, unreadableAnswer } from "../../../store/cloud/cloud-error.js";
import { ORG_NOT_SET_UP_MESSAGE } from "../../../store/cloud/feature-gates.js";
import { requireCloud } from "../../../store/cloud/require-cloud.js";
import type { CoworkContext } from "../../context.js";

const PDF_LIMIT_MS = 90_000;

/** Lets the team cloud print a page as a PDF. */
export async function planPdf(
  ctx: Pick<CoworkContext, "getCloudConfig">,
  { html }: { html: string },
): Promise<{ pdfBase64: string }> {
  const request = {
    method: "POST",
    json: { html },
    silenceMs: PDF_LIMIT_MS,
    explain: failureOf("PDF render"),
  };
  const { bytes } = await askCloud(requireCloud(ctx), "/api/pdf", FILE, request).catch((error: unknown) => {
    // Just a refusal with status 409 gets the message about the organisation's setup. Other errors
    // pass through unchanged.
    throw isRefusal(error, 409) ? new RpcError("PRECONDITION_FAILED", ORG_NOT_SET_UP_MESSAGE) : error;
  });
  // The marker may follow a few leading bytes, so the first 1024 are searched.
  if (!bytes.subarray(0, 1024).includes("%PDF")) throw unreadableAnswer();
  return { pdfBase64: bytes.toString("base64") };
}
