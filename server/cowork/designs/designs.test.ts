/*
 * Tests how designs are started, repaired, previewed, reviewed and improved, mostly through the
 * app's caller and the stored items and cards. Before each test, a new sandbox and a context with
 * the default configuration are set up. Tests then replace single functions of that context to
 * bring about a failure, or write pages where an agent would have put them. A killed server is
 * imitated by creating items that nothing works on and then calling `repairItems`.
 */
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { beforeEach, expect, it, vi } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import { openSandbox, SHIPPED_SKILLS } from "../../../test/bench/index.js";
import { createAppCaller } from "../../api/app-router.js";
import type { OpenedContext } from "../../boot/create-server-context.js";
import { createServerContext } from "../../boot/create-server-context.js";
import type { CardInput } from "../../store/board/board-store.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import { repairItems } from "../items/repairs.js";
import { geoEnhance } from "./geo-enhance.js";
import { dnaPreview } from "./made-designs.js";

let ctx: OpenedContext;
let worktreeDir: string;
let coworker: ReturnType<typeof createAppCaller>["coworker"];
beforeEach(() => {
  ({ worktreeDir } = openSandbox({ apply: true }));
  ctx = createServerContext(defaultConfig());
  coworker = createAppCaller(ctx).coworker;
  // Keeps the messages of provoked failures out of the test output.
  vi.spyOn(console, "error").mockImplementation(() => undefined);
});

/**
 * Creates missing parent folders first, so a test can write a nested page in one call.
 */
async function write(path: string, text: string): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, text);
}

it("refuses to start a design without a description or files", async () => {
  await expect(coworker.runDna({ projectName: "Bakery", brandDescription: " " })).rejects.toThrow(
    "Describe the brand or upload files to build from.",
  );
  // The refusal must come before an item is created, or a design that never began would be listed.
  expect(await coworker.listItems()).toEqual([]);
});

it("removes a design's card if the team's board didn't store its folder", async () => {
  const getBoard = ctx.getBoardManager;
  // Keeps the original function, both for the wrapper to call and for looking at the real board at
  // the end.
  ctx.getBoardManager = async (slug) => {
    const board = await getBoard(slug);
    // Inherits the other methods from the real board. Only `createCard` differs: it drops the
    // folder name but still creates a card, so there is one to remove.
    const forgetful = Object.create(board);
    forgetful.createCard = (input: CardInput) => board.createCard({ ...input, dnaOutputSlug: undefined });
    return forgetful;
  };
  const item = await coworker.runDna({
    projectName: " Bakery ",
    brandDescription: "Bread",
    buildType: "email",
  });
  // The call resolves with a failed item instead of rejecting. The spaces around ` Bakery ` are
  // gone from the title.
  expect(item).toMatchObject({
    ...{ type: "dna", title: "\u{1F3A8} Bakery (email)", status: "failed" },
    error: expect.stringMatching(/^The team board did not store this design's folder\./),
  });
  expect(await (await getBoard("vediza-dav")).getCards()).toEqual([]);
});

it("asks the user to allow a folder, and puts the reason on the item", async () => {
  const refusal = new FolderNotTrustedError({ root: "/designs", displayName: "Designs" }, "all");
  // Fails while the project is being set up. Here the call rejects, and the item created before
  // keeps the same message.
  ctx.newDesigns = { ...ctx.newDesigns, ensureProject: () => Promise.reject(refusal) };
  await expect(coworker.runDna({ projectName: "Bakery", brandDescription: "Bread" })).rejects.toThrow(
    refusal.message,
  );
  expect(await coworker.listItems()).toMatchObject([{ status: "failed", error: refusal.message }]);
});

it("marks designs as failed that a killed server was starting, and no others", async () => {
  const items = await ctx.getCoworkerStore();
  const lost = await items.create({ type: "dna", title: "Bakery", input: {} });
  const update = await items.create({ type: "site-update", title: "Update Acme", input: {} });
  const deploy = await items.create({ type: "wpdeploy", title: "Deploy Acme", input: {} });
  // This item has already been handed off, so the repair must leave it alone.
  const startedItem = await items.create({ type: "dna", title: "Bar", input: {}, status: "handed-off" });
  // The time passed is one second ahead, so the items created just now are older than it.
  await repairItems(ctx, new Date(Date.now() + 1_000));
  expect(await items.get(lost.id)).toMatchObject({
    status: "failed",
    error: "Plenara was restarted while this design was being started. Start it again.",
  });
  // The other two unfinished items fail as well. The message about a design is expected only of
  // the `dna` item.
  for (const { id } of [update, deploy]) expect(await items.get(id)).toMatchObject({ status: "failed" });
  expect(await items.get(startedItem.id)).toMatchObject({ status: "handed-off" });
});

it("links an update to the card that a killed server created for it", async () => {
  const items = await ctx.getCoworkerStore();
  const input = { siteId: "7", instructions: "New phone", uploadIds: [] };
  // Both items get the same title and input, so nothing in these tells which of them the card
  // belongs to.
  const make = () => items.create({ type: "site-update", title: "Update Acme", input });
  const [first, second] = [await make(), await make()];
  const board = await ctx.getBoardManager(await ctx.newDesigns.ensureProject());
  const made = { title: "Update Acme", prompt: "New phone", columnId: "backlog", baseRef: "" };
  const card = await board.createCard({ ...made, isolation: "worktree" });
  // Answers each call with the same card, so the repair itself has to see that the card is already
  // taken.
  ctx.clientSites = { ...ctx.clientSites, takeUpCutOff: async () => ({ slug: "vediza-dav", card }) };
  await repairItems(ctx, new Date(Date.now() + 1_000));
  const links = { boardCardId: card.id, boardProjectSlug: "vediza-dav" };
  // The first item still counts as failed, but its links lead to the card. The second must not be
  // linked to the same card.
  expect(await items.get(first.id)).toMatchObject({ status: "failed", links });
  expect((await items.get(second.id))?.links).toBeUndefined();
});

it("lists the pages that an agent has written so far", async () => {
  const output = join(worktreeDir, "a1b2", "output");
  const notReady = { ready: false, pages: [], base: "" };
  expect(await dnaPreview("a1b2", "bakery")).toEqual(notReady);
  await write(join(output, "bakery/our-bread.html"), "");
  // One page isn't enough: the preview is ready only when `index.html` exists, and until then no
  // pages are listed.
  expect(await dnaPreview("a1b2", "bakery")).toEqual(notReady);
  await write(join(output, "bakery/index.html"), "");
  await write(join(output, "bakery/notes.md"), "");
  // Names come from the files: `our-bread.html` becomes `Our Bread`, while `index.html` becomes
  // `Home`. The Markdown file isn't listed.
  const pages = [
    { file: "index.html", name: "Home" },
    { file: "our-bread.html", name: "Our Bread" },
  ];
  expect(await dnaPreview("a1b2", "bakery")).toEqual({ ready: true, pages, base: "bakery/" });
  await write(join(output, "index.html"), "");
  // A folder name that points outside the output isn't followed. The preview uses the page
  // directly in `output`, which is why `base` is empty.
  expect(await dnaPreview("a1b2", "../x")).toMatchObject({ ready: true, base: "" });
  // A card id that contains a path gets the same answer as a card without pages.
  expect(await dnaPreview("../trees/a1b2")).toEqual(notReady);
});

it("lists clients' feedback on designs", async () => {
  const slug = await ctx.newDesigns.ensureProject();
  const board = await ctx.getBoardManager(slug);
  const { id: columnId } = await board.addColumn("Client feedback", 9);
  const card = { title: "Bigger logo", prompt: "", columnId, isolation: "worktree", baseRef: "" } as const;
  const first = await board.createCard(card);
  // The notes start with JSON, followed by a blank line and free text. Only the JSON may end up in
  // the review.
  const notes = { feedbackId: "f1", designLink: { designCardId: "d1", version: 2 } };
  await board.updateCard(first.id, { notes: `${JSON.stringify(notes)}\n\nCalled back.` });
  const second = await board.createCard(card);
  // The column's id is derived from its title, in lower case and with a hyphen for the space.
  expect(columnId).toBe("client-feedback");
  const { reviews } = await coworker.listDnaReviews();
  // `updatedAt` is left out because it differs from run to run. The second card has no notes, so
  // its review has just the id and title.
  expect(reviews.map(({ updatedAt: _, ...review }) => review)).toEqual([
    { cardId: first.id, title: "Bigger logo", ...notes },
    { cardId: second.id, title: "Bigger logo" },
  ]);
});

it("lets an agent improve a site only if AI answer engines can't read it well", async () => {
  const page = join(worktreeDir, "a1b2/output/index.html");
  const enhance = () => coworker.geoEnhance({ cardId: "a1b2" });
  // The errors come in the order of the checks: first the missing page, then, once there is a
  // page, the missing detector.
  await expect(enhance()).rejects.toThrow("No generated site for that card.");
  await write(page, "<p>Bread</p>");
  await expect(enhance()).rejects.toThrow("GEO detector not found (dna skill not installed).");
  vi.stubEnv("PLENARA_HARNESS_DIR", SHIPPED_SKILLS);
  // Stands in for the agent. It appends the one tag that the detector asks for and reports
  // success, so the second check finds a better page.
  const edit = vi.fn(async () => {
    await writeFile(page, `${await readFile(page, "utf8")}<meta name="description">`);
    return { stdout: "", stderr: "", exitCode: 0 };
  });
  const run = () => geoEnhance(ctx, { cardId: "a1b2", minGrade: "B" }, edit);
  expect(await run()).toMatchObject({ applied: true, before: { grade: "D" }, after: { grade: "A" } });
  // The page now has grade A, which meets the required B, so the agent isn't called a second time.
  expect(await run()).toMatchObject({ applied: false, before: { grade: "A" } });
  expect(edit).toHaveBeenCalledOnce();
  // The arguments are the system prompt, the user prompt, the time limit and the options. The user
  // prompt must name what the detector missed, and the agent must work in the site's folder.
  expect(edit.mock.lastCall).toMatchObject([
    expect.any(String),
    expect.stringContaining("- [warn] meta (Description): Add a meta description."),
    180_000,
    { cwd: dirname(page) },
  ]);
});
