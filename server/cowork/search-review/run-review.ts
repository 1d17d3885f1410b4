import { errorMessage, logFailure } from "../../lib/log.js";
import type { CoworkContext } from "../context.js";
import { type GscReviewInput, runSearchConsoleReview } from "./search-review.js";

type Context = Pick<CoworkContext, "getCoworkerStore" | "isClosing">;

const NO_REVIEW = "Couldn't complete the review. Check the site URL, and the exports folder if you gave one.";

/** Starts a review and returns its item, to which the report is added later. */
export async function runGscReview(ctx: Context, input: GscReviewInput, review = runSearchConsoleReview) {
  const items = await ctx.getCoworkerStore();
  const { url, exportsDir, focus } = input;
  const [host] = url.replace(/^[a-z]+:\/\//i, "").split("/", 1);
  const title = `Search Console · ${host || url}`;
  const facts = { url, exportsDir, focus };
  const item = await items.create({ type: "marketing", title, input: facts, request: input });
  const finish = async () => {
    const result = await review(input).catch((error: unknown) => ({
      failure: errorMessage(error) || "Search Console review failed",
    }));
    // If the server is stopping, don't mark the item as failed, because the work was only interrupted. The next start
    // explains that on the item.
    if (ctx.isClosing) return;
    if (!result || "failure" in result) {
      await items.update(item.id, { status: "failed", error: result?.failure ?? NO_REVIEW });
      return;
    }
    const { title, body, source, localPath } = result;
    // The user only has to read the report, so the item is done.
    await items.update(item.id, ({ links }) => ({
      status: "done",
      isUnseen: true,
      title,
      output: { title, body, source },
      links: { ...links, exports: [{ kind: "docx", ref: localPath }] },
    }));
    await items.forgetRequest(item.id);
  };
  void finish().catch((error) => logFailure("gsc-review", "could not keep the result", error));
  return item;
}
