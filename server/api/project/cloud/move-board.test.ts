/*
 * Moves a project's board to a bench team cloud and back, and checks that nothing gets lost on
 * either side. The tests start from a site that beforeEach opens anew, and most fill a local board
 * with addShop. They then compare up to three places: the board file (stored), the cloud's own
 * rows (cloud.projects), and the board that ctx.getBoardManager serves, which is the cloud's once
 * the project is synced. Failures come from replacing the reply of one route. cloud.replace
 * returns a function that ends the replacement, so call it before an attempt that should succeed.
 */
import { readFile, writeFile } from "node:fs/promises";
import { beforeEach, describe, expect, it } from "vitest";
import type { Board, Card } from "../../../../common/records/board.js";
import { defaultColumns } from "../../../../common/records/columns.js";
import { openTeamCloud, type Replacement, type Route, type TeamCloud } from "../../../../test/bench/index.js";
import { BoardManager } from "../../../store/board/board-manager.js";
import { saveLastBoard } from "../../../store/board/last-board.js";
import { getProjectBoardPath } from "../../../store/paths.js";
import type { ServerContext } from "../../context.js";
import { openCloudSite, type ProjectCaller } from "./cloud-site.fixture.js";

/**
 * The helpers below read these variables when they are called, so they work on the site of the
 * current test.
 */
let cloud: TeamCloud;
let ctx: ServerContext;
let project: ProjectCaller;
beforeEach(async () => {
  ({ cloud, ctx, project } = await openCloudSite());
});

/**
 * The two ways a request goes wrong here: an error status with JSON, and a page of HTML where JSON
 * is expected. The second one sets no status, so a move has to notice it by the body.
 */
const refused: Replacement = { status: 500, json: { error: "Broken" } };
const signIn: Replacement = { text: "<html>Sign in</html>" };

/**
 * `more` is spread last, so it wins over the defaults. The dates are fixed so that whole cards can
 * be compared exactly.
 */
const plain = (id: string, more: Partial<Card> = {}): Card => ({
  id,
  title: `Card ${id}`,
  prompt: "Do it",
  columnId: "backlog",
  isolation: "worktree",
  baseRef: "main",
  autoReview: true,
  tags: [],
  createdAt: "2026-01-02T03:04:05.000Z",
  updatedAt: "2026-02-03T04:05:06.000Z",
  ...more,
});

/** A card with every field that the cloud can store. */
const full = plain("full1", {
  originalPrompt: "Do this",
  columnId: "on-hold",
  isolation: "direct",
  baseRef: "next",
  autoCommit: true,
  autoComplete: true,
  dangerouslySkipPermissions: true,
  effort: "max",
  model: "opus",
  agent: "claude",
  skills: ["a", "b"],
  tools: ["t"],
  addDirs: ["/srv/x"],
  chipId: "chip",
  siteId: "site",
  requestMeta: "{}",
  repos: ["web"],
  repoBaseRefs: { web: "dev" },
  preCommands: ["npm ci"],
  mcps: ["m"],
  tags: ["t1"],
  assignee: "Ann",
  primaryAssigneeUserId: 5,
  primaryAssigneeName: "Ann",
  primaryAssigneeSub: "sub",
  notes: "Ask Ann",
  dnaExampleUploadId: "u",
  dnaOutputSlug: "o",
  dnaRepoUrl: "r",
  dnaRepoPath: "p",
  dnaSyncClientSlug: "c",
  dnaSyncTitle: "t",
  dnaSyncFailure: { code: "c", reason: "r", at: "now" },
  marrowbyIssueKey: "M-1",
  marrowbyIssueTitle: "M",
  teamworkTicketId: 7,
  teamworkTicketTitle: "T",
  previewUrl: "https://a.test",
  previewVersion: 2,
  previewPublishedAt: "then",
  previewTitle: "P",
  previewClientSlug: "pc",
  sourceEmail: { messageId: "1", threadId: "2", gmailUrl: "g", from: "f", subject: "s", receivedAt: "then" },
  linkedTask: { provider: "github", id: "1", url: "u", title: "t" },
  totalTimeMs: 60_000,
  focusSessionId: "only-here",
});

/**
 * Differs from the default columns in titles, number and positions, so a cloud that just creates
 * its usual columns wouldn't pass. The default ones move up by one because "ideas" takes position
 * 0, and "done" by one more. The card old01 is in the trash, which moveBoardToCloud filters out,
 * so the cloud should get two of the three cards.
 */
const board: Board = {
  columns: [
    { id: "ideas", title: "Ideas", locked: false, gateType: null, position: 0 },
    ...defaultColumns().map((column) => ({
      ...column,
      title: column.id === "backlog" ? "To do" : column.title,
      position: column.position + (column.id === "done" ? 2 : 1),
    })),
    { id: "on-hold", title: "On Hold", locked: false, gateType: null, position: 4 },
  ],
  dependencies: [{ from: "full1", to: "next1" }],
  cards: [full, plain("next1"), plain("old01", { columnId: "trash", trashedAt: 1 })],
};

/**
 * Registers a project without a folder, whose name gives the slug "shop", and writes its local
 * board. Nothing is sent to the cloud yet.
 */
async function addShop(): Promise<void> {
  await ctx.registry.add("", "Shop");
  await new BoardManager("shop").writeBoard(board);
}

/**
 * Reads the file itself, so it shows the local board even while the project uses the cloud's.
 */
const stored = async (): Promise<Board> => JSON.parse(await readFile(getProjectBoardPath("shop"), "utf8"));
/**
 * A project that isn't registered, or that has no such flag, counts as not synced.
 */
const isSynced = async () => (await ctx.registry.get("shop"))?.cloudSynced === true;
/**
 * Copies the array because sort would reorder the caller's. Leaves out the position numbers, so
 * two boards match if their columns have the same order, ids and titles, even if they are numbered
 * differently.
 */
const inOrder = (columns: readonly Board["columns"][number][]) =>
  [...columns].sort((a, b) => a.position - b.position).map(({ id, title }) => [id, title]);

async function expectAllThere(): Promise<void> {
  const shared = await ctx.getBoardManager("shop");
  // Takes out the fields that aren't compared: the session, which is kept on this machine only,
  // and both dates.
  const { focusSessionId: _, updatedAt: __, createdAt: ___, ...known } = full;
  expect(await shared.getCard("full1")).toMatchObject(known);
  // old01 is missing on purpose, as cards in the trash stay here.
  expect((await shared.getCards()).map(({ id }) => id).sort()).toEqual(["full1", "next1"]);
  expect(await shared.getDependencies()).toEqual(board.dependencies);
  expect(inOrder(await shared.getColumns())).toEqual(inOrder(board.columns));
}

describe("a board that goes to the team cloud", () => {
  // Each route is a step of the move that can fail on its own. Wherever it breaks off, the project
  // must keep its local board.
  it.each<Route>([
    "POST /api/projects",
    "GET /api/projects/*/columns",
    "POST /api/projects/*/columns",
    "PUT /api/projects/*/columns/*",
    "GET /api/projects/*/cards",
    "POST /api/projects/*/cards",
    "PUT /api/projects/*/cards/*",
    "GET /api/projects/*/dependencies",
    "POST /api/projects/*/dependencies",
  ])("stays here while %s fails, and is complete in the cloud afterwards", async (step) => {
    await addShop();
    for (const reply of [signIn, refused]) {
      // Starts each round with an empty cloud. Otherwise, what the previous round has created
      // could make the step that should fail unnecessary.
      cloud.projects.clear();
      const accept = cloud.replace(step, reply);
      const { failures } = await project.syncToVoxbury({ slug: "shop" });
      accept();
      // The call returns the failures instead of throwing them, and the project isn't marked as
      // synced.
      expect([failures.length > 0, await isSynced()]).toEqual([true, false]);
      // The file must be exactly as before, without any trace of the attempt.
      expect(await stored()).toEqual(board);
    }
    // The cloud isn't cleared here, so this attempt has to complete what the last refused round
    // left behind.
    expect(await project.syncToVoxbury({ slug: "shop" })).toMatchObject({ slug: "shop", failures: [] });
    expect(await isSynced()).toBe(true);
    await expectAllThere();
  });
});

describe("a board that changes in the meantime", () => {
  const title = async (id: string) => (await (await ctx.getBoardManager("shop")).getCard(id))?.title;

  it("includes changes that are made during the move or after a failed attempt", async () => {
    await addShop();
    // The dependencies are sent after the cards, so this attempt fails when both cards are already
    // in the cloud.
    const accept = cloud.replace("POST /api/projects/*/dependencies", refused);
    await project.syncToVoxbury({ slug: "shop" });
    accept();
    const local = new BoardManager("shop");
    await local.updateCard("next1", { title: "Changed after the try", columnId: "done" });
    let isLate = false;
    // Changes the board here in the middle of the move. The file's signature then differs from the
    // one taken before sending, so leaveLocalBoard returns false and moveBoardToCloud sends the
    // board once more. isLate limits this to the first round, as a change in each round could keep
    // the loop going. Returning undefined leaves the answer to the bench cloud.
    cloud.handle("GET /api/projects/*/dependencies", async () => {
      if (!isLate) await local.updateCard("full1", { title: "Changed on the way" });
      isLate = true;
      return undefined;
    });
    // Two rounds were needed, but cardsAlreadyThere keeps the number of the first one. So it is 2
    // and not 4.
    expect(await project.syncToVoxbury({ slug: "shop" })).toEqual({
      slug: "shop",
      cardsCreated: 0,
      cardsAlreadyThere: 2,
      failures: [],
    });
    expect([await title("next1"), await title("full1")]).toEqual([
      "Changed after the try",
      "Changed on the way",
    ]);
  });

  it("doesn't bring back a card that the team has deleted, unless it was changed here since", async () => {
    await addShop();
    await project.syncToVoxbury({ slug: "shop" });
    const shared = cloud.projects.get("shop")?.cards ?? [];
    // This array is the cloud's own, so these two cards appear there as if the team had created
    // them. Disconnecting then brings them to the local board.
    for (const id of ["gone1", "gone2"]) shared.push({ ...shared[0], id });
    await project.disconnectProjectFromVoxbury({ slug: "shop" });
    await new BoardManager("shop").updateCard("gone2", { title: "Changed here" });
    // The team deletes both cards again. gone1 is still as both sides last had it, so it stays
    // deleted. gone2 has a new title here, so it is sent again.
    shared.splice(-2);
    await project.syncToVoxbury({ slug: "shop" });
    const ids = () => shared.map(({ id }) => id).sort();
    expect(ids()).toEqual(["full1", "gone2", "next1"]);
    // Leaving the cloud once more makes the local file current. gone1 would return with it if
    // leaveLocalBoard hadn't removed it from the file.
    await project.disconnectProjectFromVoxbury({ slug: "shop" });
    expect((await stored()).cards.some(({ id }) => id === "gone1")).toBe(false);
  });

  it("keeps the team's changes", async () => {
    await addShop();
    await project.syncToVoxbury({ slug: "shop" });
    await project.disconnectProjectFromVoxbury({ slug: "shop" });
    const shared = cloud.projects.get("shop");
    // While the project is disconnected, the team adds a card, and renames a card and a column.
    // This side changes nothing, so its older titles must not overwrite the new ones.
    shared?.cards.push({ id: "other", title: "Theirs", column_id: "ideas" });
    for (const row of [...(shared?.cards ?? []), ...(shared?.columns ?? [])]) {
      if (row.id === "next1" || row.id === "ideas") row.title = "Theirs";
    }
    await project.syncToVoxbury({ slug: "shop" });
    expect(await title("next1")).toBe("Theirs");
    expect(await (await ctx.getBoardManager("shop")).getColumns()).toContainEqual(
      expect.objectContaining({ id: "ideas", title: "Theirs" }),
    );
  });
});

it("merges the changes of both sides when a project returns to the team", async () => {
  const lines = "Begin\nGo on\nEnd";
  await ctx.registry.add("", "Shop");
  const cards = ["both", "clash"].map((id) => plain(id, { prompt: lines }));
  await new BoardManager("shop").writeBoard({ ...board, dependencies: [], cards });
  await project.syncToVoxbury({ slug: "shop" });
  await project.disconnectProjectFromVoxbury({ slug: "shop" });
  const [both = {}, clash = {}] = cloud.projects.get("shop")?.cards ?? [];
  // Makes the team's version of "clash" the newer one, whatever the clock says. The model that is
  // set here must still arrive, because only this side has changed it.
  const later = new Date(Date.now() + 60_000).toISOString();
  Object.assign(both, { prompt: `${lines}\nTheirs`, notes: "Ask Ann", assigned_user: "Kim" });
  Object.assign(clash, { prompt: "Theirs", updated_at: later });
  const local = new BoardManager("shop");
  // Adds a line at the start while the team has added one at the end. These changes don't overlap,
  // so the merged prompt has both: Mine, Begin, Go on, End, Theirs.
  await local.updateCard("both", { prompt: `Mine\n${lines}`, effort: "max" });
  // Both sides have replaced the whole prompt, so there is nothing to merge. mergeWithTeam keeps
  // "Theirs" and adds "Mine" to the notes.
  await local.updateCard("clash", { prompt: "Mine", model: "opus" });
  // This also works if a first attempt was interrupted after the cards.
  const accept = cloud.replace("GET /api/projects/*/dependencies", refused);
  await project.syncToVoxbury({ slug: "shop" });
  accept();
  expect(await project.syncToVoxbury({ slug: "shop" })).toMatchObject({ failures: [] });
  const merged = { prompt: `Mine\n${lines}\nTheirs`, notes: "Ask Ann", assigned_user: "Kim", effort: "max" };
  expect(both).toMatchObject(merged);
  // The pattern allows a single line. The second attempt would add the same note again if
  // mergeWithTeam didn't look for it in the team's notes first.
  expect(clash).toMatchObject({
    prompt: "Theirs",
    notes: expect.stringMatching(/^[^\n]+: Mine$/),
    model: "opus",
  });
});

describe("a board that comes back to this machine", () => {
  it("is complete, or stays in the cloud", async () => {
    await addShop();
    await project.syncToVoxbury({ slug: "shop" });
    // This title exists only in the cloud, so finding it in the local file later proves that the
    // cloud's version was saved.
    await (await ctx.getBoardManager("shop")).updateCard("next1", { title: "Renamed there" });
    // A copy, because the cloud's own object would change along with what it is compared to.
    const before = structuredClone(cloud.projects.get("shop"));
    for (const step of [
      "GET /api/projects/*/cards",
      "GET /api/projects/*/columns",
      "GET /api/projects/*/dependencies",
      "GET /api/projects/*/cards/*",
      "DELETE /api/projects/*",
    ] satisfies Route[]) {
      for (const reply of [refused, signIn]) {
        const accept = cloud.replace(step, reply);
        // Deleting is the last step, so when it fails, the two cards are already saved here and
        // the message says so. A failure in an earlier step stops before the cloud loses anything.
        await expect(project.removeProjectFromVoxbury({ slug: "shop" })).rejects.toThrow(
          step.startsWith("DELETE") ? "Backed up 2 card(s) locally, but" : "Aborting — your data is safe.",
        );
        accept();
        // The step is part of the comparison only to name the route if the check fails.
        expect([step, await isSynced(), cloud.projects.get("shop")]).toEqual([step, true, before]);
      }
    }
    expect(await project.removeProjectFromVoxbury({ slug: "shop" })).toEqual({
      ok: true,
      removed: true,
      slug: "shop",
      cardsBackedUp: 2,
    });
    expect([cloud.projects.has("shop"), await isSynced()]).toEqual([false, false]);
    const { columns, dependencies, cards } = await stored();
    expect(inOrder(columns)).toEqual(inOrder(board.columns));
    expect(columns.find(({ id }) => id === "review")).toMatchObject({ gateType: "review", locked: true });
    expect(dependencies).toEqual(board.dependencies);
    // toMatchObject also compares the length, so there are exactly three cards. The first one
    // still has its focusSessionId, and old01 is still in the trash, so the backup is merged into
    // the local file instead of replacing it.
    expect(cards).toMatchObject([
      { ...full, updatedAt: expect.any(String) },
      { id: "next1", title: "Renamed there" },
      { id: "old01", columnId: "trash" },
    ]);
  });

  it("keeps what was changed here after a failed attempt", async () => {
    await addShop();
    const accept = cloud.replace("POST /api/projects/*/dependencies", refused);
    await project.syncToVoxbury({ slug: "shop" });
    accept();
    // The project still uses its local board after the failure, while the cloud holds an older
    // copy of this card. Removing the project must not write that copy over the newer title.
    await new BoardManager("shop").updateCard("next1", { title: "Newer" });
    await project.removeProjectFromVoxbury({ slug: "shop" });
    expect((await stored()).cards).toMatchObject([full, { title: "Newer" }, { id: "old01" }]);
  });

  it("is kept even if nobody here has joined the project", async () => {
    // This project is in the cloud only. Its cards are saved under its slug, but that doesn't
    // register it here. The second removal finds nothing more to save.
    cloud.addProject("far", { cards: [{ id: "aaaaa", title: "A", column_id: "backlog" }] });
    expect(await project.removeProjectFromVoxbury({ slug: "far" })).toMatchObject({ cardsBackedUp: 1 });
    expect(await new BoardManager("far").getCards()).toMatchObject([{ id: "aaaaa", title: "A" }]);
    expect(await project.removeProjectFromVoxbury({ slug: "far" })).toMatchObject({ cardsBackedUp: 0 });
    expect(await ctx.registry.list()).toEqual([]);
  });

  it("never replaces a damaged local board", async () => {
    await addShop();
    await project.syncToVoxbury({ slug: "shop" });
    // Half an object isn't valid JSON, so the cards in the file can't be read. Disconnecting has
    // to fail before it writes, and leave both the file and the synced flag alone.
    await writeFile(getProjectBoardPath("shop"), "{");
    const refusal = `${getProjectBoardPath("shop")} exists but could not be read; refusing to overwrite it. Aborting`;
    await expect(project.disconnectProjectFromVoxbury({ slug: "shop" })).rejects.toThrow(refusal);
    expect([await isSynced(), await readFile(getProjectBoardPath("shop"), "utf8")]).toEqual([true, "{"]);
  });

  it("stays in the cloud if that is switched off", async () => {
    await addShop();
    await project.syncToVoxbury({ slug: "shop" });
    // Without a cloud, the first two calls still return a result that says nothing was backed up,
    // whereas syncing is an error.
    ctx.config.cloud = undefined;
    expect(await project.removeProjectFromVoxbury({ slug: "shop" })).toEqual({
      ok: true,
      removed: false,
      reason: "Voxbury sync is off — nothing on the server to remove.",
      cardsBackedUp: 0,
    });
    expect(await project.disconnectProjectFromVoxbury({ slug: "shop" })).toEqual({
      ok: true,
      slug: "shop",
      cardsBackedUp: 0,
    });
    await expect(project.syncToVoxbury({ slug: "shop" })).rejects.toThrow("Voxbury sync is off. Enable it");
  });
});

describe("another project of the same name", () => {
  const theirs = { id: "other", title: "Theirs", column_id: "backlog" };
  beforeEach(async () => {
    await addShop();
    cloud.addProject("shop", { name: "Shop", repo_url: "https://git.example/their/shop", cards: [theirs] });
  });

  // In the first case, a card that this machine doesn't have gives the other project away. In the
  // second, isOtherProject finds no such card and compares the repositories: theirs has a URL and
  // the project here has no folder, so they count as different.
  it.each([
    ["with cards", [theirs]],
    ["without any card yet", []],
  ])("is neither deleted nor mixed with the one on this machine, %s", async (_, cards) => {
    cloud.addProject("shop", { name: "Shop", repo_url: "https://git.example/their/shop", cards });
    const before = structuredClone(cloud.projects.get("shop"));
    for (const leave of [project.removeProjectFromVoxbury, project.disconnectProjectFromVoxbury]) {
      await expect(leave({ slug: "shop" })).rejects.toThrow("is not the same as");
    }
    await expect(project.syncToVoxbury({ slug: "shop" })).rejects.toMatchObject({
      code: "CONFLICT",
      cause: { cause: { type: "OTHER_PROJECT", name: "Shop", repoUrl: "https://git.example/their/shop" } },
    });
    expect([cloud.projects.get("shop"), await stored(), await isSynced()]).toEqual([before, board, false]);
  });

  it("shares its board with this one when the user wants that", async () => {
    // mergeBoards is the user's consent, so the same situation isn't a conflict now. The result
    // has the cards of both, still without the one in the trash.
    expect(await project.syncToVoxbury({ slug: "shop", mergeBoards: true })).toMatchObject({ failures: [] });
    const cards = await (await ctx.getBoardManager("shop")).getCards();
    expect(cards.map(({ id }) => id).sort()).toEqual(["full1", "next1", "other"]);
  });
});

it("moves a project that has left one cloud to another one", async () => {
  await addShop();
  await project.syncToVoxbury({ slug: "shop" });
  const other = await openTeamCloud();
  const section = { enabled: true, workersUrl: other.url, mcpTransport: "http" } as const;
  const moveHere = () => project.syncToVoxbury({ slug: "shop" });
  const own = ctx.config.cloud;
  ctx.config.cloud = section;
  // The project is still bound to the first cloud, so it has to leave that one first, with the
  // first cloud's settings in place.
  await expect(moveHere()).rejects.toThrow("syncs to another organization's Voxbury");
  ctx.config.cloud = own;
  await project.disconnectProjectFromVoxbury({ slug: "shop" });
  ctx.config.cloud = section;
  // Both cards count as new. The last common board is looked up by the cloud's address, so the one
  // shared with the first cloud isn't used here. Otherwise, the cards would look as if this team
  // had deleted them.
  expect(await moveHere()).toMatchObject({ cardsCreated: 2, failures: [] });
  expect(other.projects.get("shop")?.cards).toHaveLength(2);
});

it("no longer says that the team has lost a project once that is synced again", async () => {
  await addShop();
  await project.syncToVoxbury({ slug: "shop" });
  await saveLastBoard("shop", cloud.url, { columns: [], dependencies: [], cards: [] });
  // The project disappears from the cloud while this machine still counts it as synced. Reading
  // the board comes before listing, so that the loss can be noticed.
  cloud.projects.clear();
  await (await ctx.getBoardManager("shop")).getCards();
  expect(await project.list()).toMatchObject([{ isUnlisted: true }]);
  await project.disconnectProjectFromVoxbury({ slug: "shop" });
  await project.syncToVoxbury({ slug: "shop" });
  // Passes if the flag is false and also if it is missing.
  expect(await project.list()).not.toMatchObject([{ isUnlisted: true }]);
});
