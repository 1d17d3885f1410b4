/*
 * Tests `pushLocalBoard` against a team cloud that runs for the whole file. Each test gets its own
 * project from `openProject`, pushes its board, and then compares the returned counts and failures
 * with what the cloud holds. Some tests change the cloud's `project` directly or replace its
 * answers, to imitate an interrupted push or a broken server.
 */
import { beforeAll, describe, expect, it } from "vitest";
import { openTeamCloud, type TeamCloud } from "../../../test/bench/team-cloud.js";
import { ProjectRegistry } from "../projects/project-registry.js";
import { BoardManager } from "./board-manager.js";
import { CloudBoardClient } from "./cloud-board-client.js";
import { cardInput } from "./project.fixture.js";
import { pushLocalBoard } from "./push-board.js";

let cloud: TeamCloud;
beforeAll(async () => {
  cloud = await openTeamCloud();
});

/**
 * All tests share one cloud, so each project needs a slug of its own: `push-1`, `push-2` and so
 * on.
 */
let count = 0;
/** Creates a project on this machine and in the cloud. The local board has two cards, one of which blocks the other. */
async function openProject() {
  const slug = `push-${++count}`;
  const project = cloud.addProject(slug);
  await new ProjectRegistry(async () => undefined).add("", slug);
  const local = new BoardManager(slug);
  const column = await local.addColumn("On Hold", 1);
  const first = await local.createCard({ ...cardInput("First"), columnId: column.id });
  const second = await local.createCard(cardInput("Second"));
  await local.addDependency(first.id, second.id);
  const fields = { notes: "Ask Ann", totalTimeMs: 5_000, previewUrl: "https://a.test", previewVersion: 2 };
  // Changes the prompt only after the card exists, so that it differs from `originalPrompt`, which
  // stays "Do First". A push that mixed up the two would be noticed.
  await local.updateCard(first.id, { ...fields, prompt: "Changed" });
  const access = { workersUrl: cloud.url, apiToken: cloud.token };
  return { slug, project, first, second, fields, access, push: () => pushLocalBoard(slug, access) };
}

describe("pushLocalBoard", () => {
  it("sends cards with all their fields, columns and dependencies, only once", async () => {
    const { slug, first, second, fields, access, push } = await openProject();
    expect(await push()).toEqual({ cards: 2, cardsCreated: 2, cardsAlreadyThere: 0, failures: [] });
    const board = new CloudBoardClient(slug, access.workersUrl, access.apiToken);
    expect(await board.getCard(first.id)).toMatchObject({
      ...fields,
      columnId: "on-hold",
      prompt: "Changed",
      originalPrompt: first.prompt,
    });
    expect((await board.getColumns()).map(({ id }) => id)).toContain("on-hold");
    expect(await board.getDependencies()).toEqual([{ from: first.id, to: second.id }]);
    // Both cards were in the cloud before this second push, so they count as already there and not
    // as created.
    expect(await push()).toEqual({ cards: 2, cardsCreated: 0, cardsAlreadyThere: 2, failures: [] });
  });

  it("sends the dependencies of the selected cards and no others", async () => {
    const { slug, project, first, access, push } = await openProject();
    await push();
    // Empties the cloud's list in place. The pair of the first two cards is now missing there, but
    // must not be sent again, because neither card is selected below. The new pair is sent,
    // because one of its cards is selected and the cloud already has the other.
    project.dependencies.length = 0;
    const local = new BoardManager(slug);
    const { id } = await local.createCard(cardInput("Later"));
    await local.addDependency(first.id, id);
    await pushLocalBoard(slug, access, { isWanted: (card) => card.id === id, isInUse: true });
    expect(project.dependencies).toEqual([{ from_card_id: first.id, to_card_id: id }]);
  });

  it("reports which cards the cloud doesn't have, and completes them the next time", async () => {
    const { slug, first, second, project, fields, push } = await openProject();
    const accept = cloud.replace(`POST /api/projects/${slug}/cards`, { status: 500, times: 1 });
    const change = cloud.replace(`PUT /api/projects/${slug}/cards/*`, { status: 400 });
    // Stands for a card whose earlier push stopped right after creating it: the cloud lists it,
    // but without its notes and other fields. It is therefore updated with PUT, while the second
    // card is created with POST.
    project.cards.push({ id: first.id, title: "First", column_id: "on-hold" });
    // The second card's failure comes first, because new cards are created before existing ones
    // are completed.
    expect(await push()).toEqual({
      cards: 2,
      cardsCreated: 0,
      cardsAlreadyThere: 0,
      failures: [`${second.id}: HTTP 500`, `${first.id}: HTTP 400`],
    });
    accept();
    change();
    // With normal answers again, the second card is created and the first one gets its missing
    // fields.
    expect(await push()).toMatchObject({ cardsCreated: 1, cardsAlreadyThere: 1, failures: [] });
    expect(project.cards.find(({ id }) => id === first.id)).toMatchObject({ notes: fields.notes });
  });

  it("counts a refused card as sent if the cloud lists it", async () => {
    const { slug, first, second, project, push } = await openProject();
    // The cloud stores the card, but still answers with an error.
    cloud.handle(`POST /api/projects/${slug}/cards`, ({ body }) => {
      project.cards.push({ ...Object(body), column_id: "backlog" });
      return { status: 500, json: { error: "Broken" } };
    });
    // The errors are dropped once the list read after sending shows both cards. They count as
    // created because they weren't in the list read before.
    expect(await push()).toMatchObject({ cardsCreated: 2, failures: [] });
    // Each card is there once, in the order of the local board, because new cards are sent one
    // after another.
    expect(project.cards.map(({ id }) => id)).toEqual([first.id, second.id]);
  });
});
