/*
 * Checks how a transcript becomes cards and how a rough prompt is improved, with an agent whose
 * printed answers are set in advance. Every test gets a new board; most then set the agent's
 * answer, make the call, and look at the result, the board's cards or the agent's log. The answer
 * has to be set before the call that uses it.
 */
import { beforeEach, describe, expect, it, vi } from "vitest";
import { agentLog, steerAgent } from "../../../test/bench/index.js";
import { resetClaudeBinCache } from "../../agents/agent/agent-binary.js";
import { type OpenBoard, openBoard } from "./board.fixture.js";
import { taskTitles } from "./build-tasks.js";

const slug = "shop";
let site: OpenBoard;
beforeEach(async () => {
  site = await openBoard();
  resetClaudeBinCache();
});
/**
 * Reads the current site when it is called, so it works only after the board was opened.
 */
const answer = (text: string) => steerAgent(site.sandbox.agentDir, { printAnswers: [{ answer: text }] });

it("adds a number and the time to the titles of tasks", () => {
  // Twelve titles need two digits, so the first number is padded to (01). With two tasks, as
  // further down, it is just (1).
  const titles = Array.from({ length: 12 }, (_, index) => `T${index}`);
  // Months count from zero in a Date, so 2 is March.
  const now = new Date(2026, 2, 1, 9, 5);
  const full = taskTitles(titles, {}, now);
  expect([full[0], full[11]]).toEqual(["(01) T0 — 2026-03-01 09:05", "(12) T11 — 2026-03-01 09:05"]);
  expect(taskTitles(titles, { numberPrefix: false, timestampSuffix: false }, now)).toEqual(titles);
});

describe("buildTasks", () => {
  it("creates a card for each task, with its source in the notes", async () => {
    answer('[{"title": "Tax", "prompt": "Fix it"}, {"title": "Mail", "prompt": "Send it"}]');
    const built = await site.call.buildTasks({
      slug,
      transcript: "We talked.",
      context: "Monday",
      defaults: { timestampSuffix: false, effort: "max", repos: [] },
    });
    const cards = await site.board.getCards("backlog");
    expect(built).toEqual({
      createdCount: 2,
      cardIds: cards.map(({ id }) => id),
      costUsd: expect.any(Number),
      durationMs: expect.any(Number),
    });
    expect(cards).toMatchObject([
      { title: "(1) Tax", prompt: "Fix it", effort: "max", isolation: "worktree", baseRef: "main" },
      { title: "(2) Mail" },
    ]);
    // An empty list of repositories is left out of the card instead of being stored.
    expect(cards[0]).not.toHaveProperty("repos");
    expect(cards[0]?.notes).toBe("## Context\n\nMonday\n\n---\n\n## Source Transcript\n\nWe talked.");
  });

  it("continues after a failure, and creates only the missing cards next time", async () => {
    answer('[{"title": "A", "prompt": "1"}, {"title": "B", "prompt": "2"}, {"title": "C", "prompt": "3"}]');
    // Bound before the spy replaces the method. Bound afterwards, it would be the spy itself, and
    // the first call would use up the rejection meant for the second.
    const create = site.board.createCard.bind(site.board);
    const creating = vi.spyOn(site.board, "createCard");
    // The first card is created, the second fails, and the third reaches the real method again
    // because both one-time replies are used up.
    creating.mockImplementationOnce(create).mockRejectedValueOnce(new Error("offline"));
    const input = { slug, transcript: "We talked.", defaults: { timestampSuffix: false } };
    const built = await site.call.buildTasks(input);
    expect(built).toMatchObject({
      createdCount: 2,
      missing: [{ title: "(2) B", prompt: "2" }],
      failure: "offline",
    });
    // The missing task already carries its number from the first run. It must keep "(2) B" and not
    // be numbered again as the first of one.
    expect(await site.call.buildTasks({ ...input, tasks: built.missing })).not.toHaveProperty("missing");
    const titles = (await site.board.getCards()).map(({ title }) => title);
    expect(titles).toEqual(["(1) A", "(3) C", "(2) B"]);
  });

  it("returns the result of a run to a page that was reloaded", async () => {
    const stateOf = (run: string) => site.call.buildTasksState({ run });
    answer('[{"title": "Tax", "prompt": "Fix it"}]');
    const built = site.call.buildTasks({ slug, transcript: "We talked.", run: "one" });
    // The call is deliberately not awaited yet, because the running state can be seen only before
    // it ends.
    await vi.waitFor(async () => expect(await stateOf("one")).toMatchObject({ status: "running" }));
    const result = await built;
    expect(await stateOf("one")).toEqual({ status: "done", result });
    // This is valid JSON but not a list, so the run fails, and its state keeps the error for a
    // page that asks later.
    answer("{}");
    await expect(site.call.buildTasks({ slug, transcript: "We talked.", run: "two" })).rejects.toThrow();
    expect(await stateOf("two")).toMatchObject({ status: "failed", error: expect.stringContaining("array") });
    expect(await stateOf("three")).toBeNull();
  });

  it("explains why there are no tasks", async () => {
    const input = { slug, transcript: "We talked." };
    answer("{}");
    await expect(site.call.buildTasks(input)).rejects.toMatchObject({
      code: "INTERNAL_SERVER_ERROR",
      message: "Claude's result is not an array (got object)",
    });
    await expect(site.call.buildTasks({ ...input, slug: "gone" })).rejects.toThrow(
      'Project "gone" not found',
    );
    // Neither failure left a card behind.
    expect(await site.board.getCards()).toEqual([]);
  });
});

it("improves a prompt for the project it belongs to", async () => {
  answer("Better");
  expect(await site.call.enhancePrompt({ rawPrompt: "Rough", slug })).toMatchObject({
    enhancedPrompt: "Better",
  });
  // The log shows the prompt that the agent really got, which must name the project that the slug
  // stands for.
  const prompt = agentLog(site.sandbox.agentDir).find(({ event }) => event === "print")?.prompt;
  expect(prompt).toContain("Project: Shop");
  steerAgent(site.sandbox.agentDir, { printAnswers: [{ fail: "no credit" }] });
  // The slug is optional. Without it, the agent's own words still have to reach the user in the
  // error.
  await expect(site.call.enhancePrompt({ rawPrompt: "Rough" })).rejects.toMatchObject({
    code: "INTERNAL_SERVER_ERROR",
    message: expect.stringContaining("no credit"),
  });
});
