/*
 * Checks when an item counts as waiting for its user and what ends that. Each row of the table has
 * a function that makes an item and one that does what should finish it, and a shared test body
 * compares the status before and after. The last test covers a text that was rewritten after its
 * export.
 */
import { beforeEach, expect, it } from "vitest";
import type { CoworkerItem, Patch } from "../common/records/cowork.js";
import { defaultConfig } from "../common/records/default-config.js";
import { createAppCaller } from "../server/api/app-router.js";
import { createServerContext, type OpenedContext } from "../server/boot/create-server-context.js";
import { repairItems } from "../server/cowork/items/repairs.js";
import { startTrackedRun } from "../server/cowork/items/tracked-run.js";
import { runGscReview } from "../server/cowork/search-review/run-review.js";
import { coworkItemStatus } from "../web-ui/shell/cowork/cowork-status.js";
import { openSandbox } from "./bench/index.js";

let ctx: OpenedContext;
let app: ReturnType<typeof createAppCaller>["coworker"];
// Made anew for each test, so a function that one row replaces on ctx doesn't reach the next row.
beforeEach(() => {
  openSandbox({ apply: true });
  ctx = createServerContext(defaultConfig());
  app = createAppCaller(ctx).coworker;
});

const plan = {
  type: "marketing-plan",
  input: { businessName: "Bell" },
  output: { title: "T", summary: "S" },
};

async function make(item: Partial<CoworkerItem> & Patch<CoworkerItem>): Promise<string> {
  const items = await ctx.getCoworkerStore();
  const { id } = await items.create({ type: "chat", title: "A", input: {}, status: "ready", ...item });
  return id;
}

const see = (id: string) => app.seeItem({ id });
/**
 * Runs the repair on the same context. The time is a second ahead, so it is later than the changes
 * that the test has made.
 */
const restart = () => repairItems(ctx, new Date(Date.now() + 1_000));
const exportIt = (id: string) =>
  app.exportContent({ id, kind: "markdown", draft: { title: "T", body: "B" } });

it.each<[string, () => Promise<string>, (id: string) => Promise<unknown>]>([
  [
    "the result of a run, until it is opened",
    async () => {
      const run = { type: "seo", title: "A", input: {}, request: null, work: async () => "found" };
      return (await startTrackedRun(ctx, run)).itemId;
    },
    see,
  ],
  [
    "a Search Console review, until it is opened",
    async () => {
      const review = {
        status: "ready",
        source: "files",
        localPath: "/a.docx",
        title: "T",
        body: "B",
      } as const;
      return (await runGscReview(ctx, { url: "shop.example" }, async () => review)).id;
    },
    see,
  ],
  ["a plan, until it is exported", () => make(plan), exportIt],
  [
    "a result of earlier chips, until it is a Google Doc",
    () => make({ type: "research", output: { title: "T", body: "B" } }),
    async (id) => {
      await app.exportGoogleDoc({ id });
      // The export may go on after the call has returned, so wait for its flag. It has to be
      // false: a flag that was never set is undefined and doesn't pass.
      const isExporting = async () => (await (await ctx.getCoworkerStore()).get(id))?.links?.exportingGdoc;
      await expect.poll(isExporting, { timeout: 30_000 }).toBe(false);
    },
  ],
  [
    "a mail, until it is a draft in Gmail",
    () => make({ type: "email", output: { to: "a@b.example", subject: "S", body: "B" } }),
    async (id) => {
      const saveGmailDraft = async () => ({ ok: true, id: "d1", messageId: "m1" }) as const;
      // Keeps the other functions and replaces just this one, so that no draft reaches Gmail.
      ctx.mailDrafts = { ...ctx.mailDrafts, saveGmailDraft };
      await app.saveEmailDraft({ id });
    },
  ],
  [
    "an old plan that is published, until the next start",
    () => make({ ...plan, output: { ...plan.output, publishedUrl: "https://a.example" } }),
    restart,
  ],
])("waits for its user: %s", async (_, begin, end) => {
  const id = await begin();
  const status = async () =>
    coworkItemStatus((await (await ctx.getCoworkerStore()).get(id)) ?? expect.fail());
  // Polls because a run may still be working when begin returns its id.
  await expect.poll(status).toBe("needs-you");
  await end(id);
  // Checked once, without polling, so each end function has to wait until its effect is stored.
  expect(await status()).toBe("done");
});

it("keeps waiting for its user after a restart if the text was rewritten since its export", async () => {
  const id = await make(plan);
  await exportIt(id);
  const items = await ctx.getCoworkerStore();
  // Puts the item back to ready, as after a rewrite, while the record of its export stays. The
  // restart must not take that record as a reason to finish the item.
  await items.update(id, { status: "ready" });
  await restart();
  const item = await items.get(id);
  expect([item?.status, item?.links?.exports?.length]).toEqual(["ready", 1]);
});
