/*
 * Tests how a card is created together with what hangs on it: a Marrowby ticket, a Teamwork task
 * and the person responsible. The requests go through `site.call` to a board that is opened anew
 * for each test, and the results are read back from `site.board`. The two modules that reach the
 * outside services are spied on, so a test either queues an answer for them or lets the real code
 * fail for want of a connection. The second group adds Teamwork settings to the project first.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { makeRepo, openTeamCloud } from "../../../test/bench/index.js";
import { syncCardToTeamwork } from "../../integrations/teamwork/mirror-card.js";
import { createIssueForCard } from "../../integrations/tickets/marrowby.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import { type OpenBoard, openBoard } from "./board.fixture.js";

// With `spy`, the real functions still run unless a test sets an answer. Some tests need this,
// because they expect the real error of a service that isn't connected.
vi.mock("../../integrations/teamwork/mirror-card.js", { spy: true });
vi.mock("../../integrations/tickets/marrowby.js", { spy: true });

const slug = "shop";
const input = { slug, title: "Tax", prompt: "Fix it", columnId: "backlog", baseRef: "main" };
const card = { ...input, isolation: "worktree" as const };
let site: OpenBoard;
beforeEach(async () => {
  vi.resetAllMocks();
  site = await openBoard();
});

describe("createCard", () => {
  it("creates one card if the user presses twice, and applies what they changed in between", async () => {
    // The empty `baseRef` must be filled in by the server, which is why the stored one is compared
    // with the answer below. No ticket is requested, so this press skips the queue for equal
    // wishes and `makeCard` itself has to cope with the repetition.
    const press = { ...card, baseRef: "", agent: "", wish: "press", dangerouslySkipPermissions: true };
    const { id, baseRef } = await site.call.createCard(press);
    const again = { ...press, prompt: "Fix all of it", dangerouslySkipPermissions: false };
    await site.call.createCard(again);
    expect(baseRef).toBeTruthy();
    const { prompt, dangerouslySkipPermissions } = again;
    // An array must match in length, too, so this also proves that there is no second card.
    expect(await site.board.getCards()).toMatchObject([{ id, baseRef, prompt, dangerouslySkipPermissions }]);
  });

  it("stores what the form sends, and leaves out missing switches", async () => {
    const sourceEmail = { messageId: "m", threadId: "t", from: "a@x.test", subject: "Hi", gmailUrl: "u" };
    const created = await site.call.createCard({
      ...card,
      effort: "max",
      sourceEmail,
      marrowbyIssueKey: "acme-7",
      marrowbyIssueTitle: "Tax",
    });
    expect(created).toMatchObject({
      title: "Tax",
      effort: "max",
      sourceEmail,
      marrowbyIssueKey: "acme-7",
      marrowbyIssueTitle: "Tax",
      dangerouslySkipPermissions: false,
    });
    expect(created).toEqual(await site.board.getCard(created.id));
    // A key alone means that the ticket exists already. Only `marrowbyNewIssue` without a key
    // creates one.
    expect(createIssueForCard).not.toHaveBeenCalled();
  });

  it("creates the ticket first, and no card if that fails", async () => {
    const ticketed = { ...card, marrowbyNewIssue: true, marrowbyProjectKey: "ACME" };
    await expect(site.call.createCard(ticketed)).rejects.toMatchObject({
      code: "BAD_REQUEST",
      message:
        "The card was not created: Marrowby is not connected. Connect it in Settings → Connections → Integrations to create a ticket.",
    });
    // An error without a message must still give the user a readable sentence.
    vi.mocked(createIssueForCard).mockRejectedValueOnce(new Error(""));
    await expect(site.call.createCard(ticketed)).rejects.toThrow("Marrowby could not create the ticket.");
    expect(await site.board.getCards()).toEqual([]);

    // The summary differs from the card's title, "Tax", to show that the stored ticket title comes
    // from Marrowby's answer.
    vi.mocked(createIssueForCard).mockResolvedValueOnce({ key: "ACME-8", summary: "Tax!" });
    const created = await site.call.createCard(ticketed);
    expect(created).toMatchObject({ marrowbyIssueKey: "ACME-8", marrowbyIssueTitle: "Tax!" });
    expect(createIssueForCard).toHaveBeenLastCalledWith(site.ctx.config, slug, "Tax", "ACME");

    // Now the ticket succeeds and the card fails. The error must carry the key and title as data,
    // so that the form can send them with the next try instead of creating another ticket.
    vi.mocked(createIssueForCard).mockResolvedValueOnce({ key: "ACME-9", summary: "Tax" });
    vi.spyOn(site.board, "createCard").mockRejectedValueOnce(new Error("disk full"));
    await expect(site.call.createCard(ticketed)).rejects.toMatchObject({
      message: "The card was not created: disk full. Its ticket ACME-9 is there, and the next try uses it.",
      cause: { cause: { type: "TICKET_WITHOUT_CARD", key: "ACME-9", title: "Tax" } },
    });
  });

  it("creates no ticket until the user has allowed the project's folder", async () => {
    const repo = await makeRepo();
    // The section header isn't closed, so Git can't parse this configuration.
    await writeFile(join(repo, ".git/config"), "[core\n");
    await site.ctx.registry.remove(slug);
    await site.ctx.registry.add(repo, "Shop");
    // The empty `baseRef` matters here: only then does `makeCard` determine the base before it
    // creates the ticket, and that is the step that throws. With "main" from `card`, the ticket
    // would come first.
    const press = site.call.createCard({ ...card, baseRef: "", marrowbyNewIssue: true });
    await expect(press).rejects.toMatchObject({ cause: expect.any(FolderNotTrustedError) });
    expect(createIssueForCard).not.toHaveBeenCalled();
  });

  it("creates one ticket if a request is repeated or sent twice", async () => {
    // Answer every call, not just the first. A surplus ticket would then succeed and show up in
    // the count below.
    vi.mocked(createIssueForCard).mockResolvedValue({ key: "ACME-8", summary: "Tax" });
    const press = () => site.call.createCard({ ...card, marrowbyNewIssue: true, wish: "a press" });
    // Two presses overlap and a third follows once they are done, so both the queue and the search
    // for an earlier card are exercised.
    const made = await Promise.all([press(), press()]);
    made.push(await press());
    expect(new Set(made.map(({ id }) => id)).size).toBe(1);
    expect(createIssueForCard).toHaveBeenCalledTimes(1);
  });

  it("makes this machine's user responsible for a card that starts at once", async () => {
    const cloud = await openTeamCloud();
    cloud.documents.set("/api/whoami", { name: "Kim", quellanSub: "sub-1" });
    site = await openBoard({ cloud });
    const primaryOf = async (more: object) => {
      const created = await site.call.createCard({ ...card, ...more });
      return [created.primaryAssigneeName, created.primaryAssigneeSub];
    };
    expect(await primaryOf({ startingNow: true })).toEqual(["Kim", "sub-1"]);
    // A name from the form wins, and Kim's account id must not be added to Lee's name.
    expect(await primaryOf({ startingNow: true, primaryAssigneeName: "Lee" })).toEqual(["Lee", undefined]);
    expect(await primaryOf({})).toEqual([undefined, undefined]);
  });

  it("doesn't wait until the team cloud says who the user is", async () => {
    const cloud = await openTeamCloud();
    cloud.replace("GET /api/whoami", { json: { name: "Kim" }, delayMs: 1_500 });
    site = await openBoard({ cloud });
    const { id, primaryAssigneeName } = await site.call.createCard({ ...card, startingNow: true });
    expect(primaryAssigneeName).toBeUndefined();
    // Read the stored card again and again, because the name is only added after the request has
    // been answered.
    await expect.poll(async () => (await site.board.getCard(id))?.primaryAssigneeName).toBe("Kim");
  });
});

describe("a project with Teamwork tasks", () => {
  beforeEach(async () => {
    await site.ctx.registry.updateMeta(slug, {
      teamworkProjectId: 1,
      teamworkTasklistId: 2,
      teamworkDefaultAssigneeId: 3,
      teamworkDefaultAssigneeNames: ["Kim", "Lee"],
    });
  });
  const task = { id: 70, url: "https://x.test/70" };

  it("creates a task for a new card, and returns the card even if that fails", async () => {
    vi.mocked(syncCardToTeamwork).mockResolvedValueOnce(task);
    expect(await site.call.createCard(card)).toMatchObject({
      teamworkTicketId: 70,
      teamworkTicketTitle: "Tax",
      assignee: "Kim, Lee",
    });
    expect(syncCardToTeamwork).toHaveBeenLastCalledWith(
      expect.objectContaining({ slug, tasklistId: 2, assigneeUserIds: [3], dueDays: 14, workersUrl: null }),
    );
    vi.mocked(syncCardToTeamwork).mockRejectedValueOnce(new Error("offline"));
    expect(await site.call.createCard(card)).not.toHaveProperty("teamworkTicketId");
    expect(await site.board.getCards()).toHaveLength(2);
  });

  it("doesn't wait for a silent service, and links the task to the card later", async () => {
    // Holds the service's answer back until the test calls `answer`, which becomes the promise's
    // `resolve`.
    let answer = (_: typeof task) => {};
    vi.mocked(syncCardToTeamwork).mockReturnValueOnce(
      new Promise((resolve) => {
        answer = resolve;
      }),
    );
    const { id: cardId, ...made } = await site.call.createCard(card);
    expect(made).not.toHaveProperty("teamworkTicketId");
    // Move the card while its task is still pending. The late link must then follow the card's
    // current column, not the one in which it was created.
    await site.call.moveCard({ slug, cardId, toColumnId: "in-progress" });
    const follow = vi.spyOn(site.ctx.teamwork, "applyTeamworkColumnTransition");
    answer(task);
    await expect
      .poll(() => follow.mock.lastCall?.[0])
      .toMatchObject({
        card: { teamworkTicketId: 70 },
        toColumnId: "in-progress",
      });
  });

  it("creates no task for a card that was made from one, or if the project has switched this off", async () => {
    expect(await site.call.createCard({ ...card, teamworkTicketId: 9 })).toMatchObject({
      teamworkTicketId: 9,
    });
    await site.ctx.registry.updateMeta(slug, { teamworkAutoCreateTasksEnabled: false });
    await site.call.createCard(card);
    expect(syncCardToTeamwork).not.toHaveBeenCalled();
  });

  it("creates a task on request, but only once", async () => {
    const cardId = await site.add("One");
    const sync = (id = cardId) => site.call.syncCardToTeamwork({ slug, cardId: id });
    await expect(sync()).rejects.toThrow(/^Teamwork is not configured on this machine\./);
    vi.mocked(syncCardToTeamwork).mockResolvedValueOnce(task);
    expect(await sync()).toEqual({ ...task, alreadyLinked: false });
    expect(await sync()).toEqual({ id: 70, url: null, alreadyLinked: true });
    // One call failed and one succeeded. The third request found the link on the card and never
    // got this far.
    expect(syncCardToTeamwork).toHaveBeenCalledTimes(2);
    await expect(sync("none")).rejects.toThrow("Card not found");
    // The card is linked by now, yet the request is refused, so the project's settings are checked
    // before the existing link. With both settings gone, the missing project is reported first.
    await site.ctx.registry.updateMeta(slug, { teamworkTasklistId: null });
    await expect(sync()).rejects.toThrow(/^Pick a default tasklist/);
    await site.ctx.registry.updateMeta(slug, { teamworkProjectId: null });
    await expect(sync()).rejects.toThrow(/^Project is not linked to Teamwork\./);
    await expect(site.call.syncCardToTeamwork({ slug: "gone", cardId })).rejects.toThrow("Project not found");
  });
});
