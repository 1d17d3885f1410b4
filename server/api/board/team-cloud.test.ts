/*
 * Calls the board API's team functions over a test cloud and checks both what the caller gets and
 * which requests reach the cloud. One cloud serves all the tests, while the tests in the first
 * group each start with no documents and a newly opened board. A test sets documents or replaces
 * replies, makes its calls, and then reads the recorded requests or the cloud's projects. The last
 * two tests open boards of their own: one whose cards are only in the cloud, and one without a
 * cloud.
 */
import { beforeAll, beforeEach, describe, expect, it } from "vitest";
import { TOKEN_NEEDED } from "../../../common/cloud-token.js";
import { openTeamCloud, type TeamCloud } from "../../../test/bench/index.js";
import { type OpenBoard, openBoard } from "./board.fixture.js";

const slug = "shop";
const card = { slug, cardId: "abc12" };
const path = "/api/projects/shop/cards/abc12";
let cloud: TeamCloud;
let site: OpenBoard;
beforeAll(async () => {
  cloud = await openTeamCloud();
});
beforeEach(async () => {
  cloud.documents.clear();
  site = await openBoard({ cloud });
});

describe("with the team cloud", () => {
  it("searches for a card only with at least three characters", async () => {
    cloud.documents.set("/api/cards/find", [{ id: "abc12" }]);
    // The trailing space doesn't count: trimmed, the query has two characters, so the search
    // returns an empty list before it asks the cloud.
    expect(await site.call.findCardById({ query: "ab " })).toEqual([]);
    expect(cloud.requestsTo("GET /api/cards/find")).toEqual([]);
    // Trimmed, this has exactly three characters. The & must be encoded in the address, or it
    // would end the parameter and the cloud would search for "a".
    expect(await site.call.findCardById({ query: " a&c " })).toEqual([{ id: "abc12" }]);
    expect(cloud.requestsTo("GET /api/cards/find")).toMatchObject([{ query: { q: "a&c" } }]);
  });

  it("reads, writes and deletes comments", async () => {
    cloud.documents.set(`${path}/comments`, [{ id: 1, body: "Hi" }]);
    cloud.documents.set(`${path}/comments/1`, {});
    cloud.documents.set("/api/comments/all", [{ id: 2 }]);
    expect(await site.call.listComments(card)).toEqual([{ id: 1, body: "Hi" }]);
    expect(await site.call.allComments()).toEqual([{ id: 2 }]);
    expect(cloud.requestsTo("GET /api/comments/all")).toMatchObject([{ query: { limit: "200" } }]);
    expect(await site.call.deleteComment({ ...card, commentId: 1 })).toEqual({ ok: true });
    // The first deletion removed the document. Unlike a card's removal, deleting a comment that is
    // missing is an error.
    await expect(site.call.deleteComment({ ...card, commentId: 1 })).rejects.toThrow("Not found");

    // Echoes what was sent, so the exact comparison below also shows that the slug and the card's
    // id go into the path and not into the body.
    cloud.handle("POST /api/projects/*/cards/*/comments", ({ body }) => ({
      json: { id: 3, ...Object(body) },
    }));
    const comment = { ...card, body: "Yes", authorName: "Kim" };
    expect(await site.call.addComment(comment)).toEqual({ id: 3, body: "Yes", authorName: "Kim" });
    // The answer holds no reason, so the message falls back to a sentence with the status.
    cloud.replace("POST /api/projects/*/cards/*/comments", { status: 507, json: {}, times: 1 });
    await expect(site.call.addComment(comment)).rejects.toThrow("Voxbury rejected the comment (HTTP 507).");
    cloud.replace("POST /**", { status: 404, json: { error: "Project not found" }, times: 1 });
    await expect(site.call.addComment(comment)).rejects.toThrow("Sync this project to Voxbury first");
  });

  it("returns a card's events in their order", async () => {
    // The cloud keeps events per project, newest first here. The card's history drops those of
    // other cards and sorts the rest by comparing the dates as text.
    cloud.documents.set("/api/projects/shop/activity", [
      { card_id: "abc12", created_at: "2026-03-02" },
      { card_id: "other", created_at: "2026-03-01" },
      { card_id: "abc12", created_at: "2026-03-01" },
    ]);
    const events = await site.call.cardActivity(card);
    expect(events.map((event) => event.created_at)).toEqual(["2026-03-01", "2026-03-02"]);
  });

  // Only an answer that something is missing may become an empty list. Anything else has to
  // reject, or a page would show "no comments" during a failure.
  it.each([
    ["a failure", { status: 500, json: { error: "Overloaded" } }, "Overloaded"],
    ["a sign-in page", { status: 200, text: "<html>" }, "could not be read"],
    ["no list", { json: { comments: [] } }, "could not be read"],
  ])("reports %s instead of showing no comments", async (_, reply, sentence) => {
    cloud.replace("* /**", { ...reply, times: 3 });
    await expect(site.call.listComments(card)).rejects.toThrow(sentence);
    await expect(site.call.allComments({ limit: 5 })).rejects.toThrow(sentence);
    await expect(site.call.cardActivity(card)).rejects.toThrow(sentence);
  });

  it("returns no comments for a card that is only on this machine", async () => {
    expect([await site.call.listComments(card), await site.call.cardActivity(card)]).toEqual([[], []]);
  });

  it("removes only this card from the cloud, and not while a colleague works on it", async () => {
    const project = cloud.addProject(slug, { cards: [{ id: "abc12" }, { id: "other" }] });
    expect(await site.call.removeFromVoxbury(card)).toEqual({ ok: true, removed: true });
    expect(project.cards).toEqual([{ id: "other" }]);
    const reason = "This card is not in Voxbury.";
    // The lookup before the deletion finds nothing now, so a repeated removal succeeds and says
    // why nothing was removed.
    expect(await site.call.removeFromVoxbury(card)).toEqual({ ok: true, removed: false, reason });
    project.cards.push({ id: "abc12", column_id: "in-progress", primary_assignee_name: "Kim" });
    await expect(site.call.removeFromVoxbury(card)).rejects.toThrow(
      "Kim works on this card on another machine.",
    );
    // The list is now "other", then "abc12", so index 1 is the card. In the backlog it no longer
    // counts as being worked on, although Kim is still assigned, and the removal gets as far as
    // the failing DELETE.
    Object.assign(project.cards[1] ?? {}, { column_id: "backlog" });
    cloud.replace("DELETE /**", { status: 500, json: {}, times: 1 });
    await expect(site.call.removeFromVoxbury(card)).rejects.toThrow("Voxbury returned HTTP 500");

    const before = cloud.requests.length;
    // Put into the path unchanged, this id would give /api/projects/shop/cards/../../shop, which
    // resolves to /api/projects/shop: the DELETE would address the whole project.
    await expect(site.call.removeFromVoxbury({ slug, cardId: "../../shop" })).rejects.toThrow();
    await expect(site.call.removeFromVoxbury({ slug: "..", cardId: "abc12" })).rejects.toThrow("Invalid");
    expect(cloud.requests.slice(before)).toEqual([]);
    // Address parsers also read %2e%2e as "..". This call may go through, so the check is that the
    // project is still there.
    await site.call.removeFromVoxbury({ slug, cardId: "%2e%2e" });
    expect(cloud.projects.get(slug)).toBe(project);
  });
});

it("keeps a card of a shared board, which only exists in the cloud", async () => {
  const { call } = await openBoard({ cloud, meta: { cloudSynced: true } });
  const before = cloud.requests.length;
  // The refusal comes before the lookup, so no request goes out at all.
  await expect(call.removeFromVoxbury(card)).rejects.toThrow("no local copy would be left");
  expect(cloud.requests.slice(before)).toEqual([]);
});

it("works without the team cloud, and says what needs it", async () => {
  const { call, ctx } = await openBoard();
  expect(await call.listComments(card)).toEqual([]);
  expect(await call.removeFromVoxbury(card)).toEqual({
    ok: true,
    removed: false,
    reason: "Voxbury sync is off — nothing to remove.",
  });
  await expect(call.addComment({ ...card, body: "Hi" })).rejects.toThrow(/^Voxbury sync is not enabled\./);
  await expect(call.deleteComment({ ...card, commentId: 1 })).rejects.toMatchObject({
    code: "PRECONDITION_FAILED",
  });
  await expect(call.findCardById({ query: "abc" })).rejects.toThrow(/^Cloud sync is not configured\./);
  // Now the cloud is switched on and has an address but no token, so the reason changes from "sync
  // is off" to the missing token.
  ctx.config.cloud = { enabled: true, workersUrl: cloud.url, mcpTransport: "http" };
  expect(await call.removeFromVoxbury(card)).toMatchObject({ removed: false, reason: TOKEN_NEEDED });
});
