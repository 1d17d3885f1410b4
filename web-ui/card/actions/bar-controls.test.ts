/*
 * Checks in three tables which buttons a card's bar shows, which status stands above them and
 * which button is filled. Each row names only what differs from a shared card in Backlog that has
 * a folder and no session, and the test spreads that difference over the base before it asks
 * barControls or leadingButton. The middle table also builds a session and derives the status from
 * it, so status and next step are tested on the same state.
 */
import { expect, it } from "vitest";
import { cardSession } from "../../shell/cards/card-session.fixture.js";
import { openCardLine, openCardState } from "../../shell/cards/card-state.js";
import type { CardSession } from "../../shell/cards/types.js";
import { type BarSituation, barControls, leadingButton } from "./bar-controls.js";

/**
 * A field that a row leaves out keeps the value given here, so changing one of these values
 * changes the meaning of many rows. Optional hasAnswers is missing, which counts as no open
 * question.
 */
const backlog: BarSituation = {
  columnId: "backlog",
  sessionState: undefined,
  needsInput: false,
  offersResume: false,
  isLive: false,
  isFocusManaged: false,
  hasFolder: true,
  isStartedElsewhere: false,
  pushesOnComplete: true,
};

// The names are the keys of BarControls, except that "pause" and "resume" are values of its field
// session. A paused card in Done expects no "resume", because a card that is over can't be
// resumed, but it can still be finished.
it.each<[string, Partial<BarSituation>, string[]]>([
  ["in Backlog", {}, ["start", "design"]],
  [
    "whose agent works",
    { columnId: "in-progress", sessionState: "running", isLive: true },
    ["complete", "pause", "finish", "design"],
  ],
  [
    "in Review",
    { columnId: "review", sessionState: "review", isLive: true },
    ["complete", "resume", "finish", "design"],
  ],
  [
    "in Review, where nothing is pushed",
    { columnId: "review", isLive: true, pushesOnComplete: false },
    ["complete", "resume", "design"],
  ],
  ["in Done, paused", { columnId: "done", sessionState: "paused" }, ["finish", "design"]],
  ["in the trash", { columnId: "trash" }, []],
  ["without a folder", { hasFolder: false }, ["start"]],
  ["that Focus works on", { isFocusManaged: true }, ["start"]],
  [
    "that Focus works on after an agent",
    { isFocusManaged: true, columnId: "review", sessionState: "paused" },
    ["start"],
  ],
  ["that was moved back to Backlog", { sessionState: "paused" }, ["start", "resume", "finish", "design"]],
])("shows the right buttons for a card %s", (_, change, shown) => {
  // The field session holds a string or null, so it is taken out and put back as a key of its own:
  // "pause" becomes { pause: true }, and null adds nothing. A row with the state "failed" would
  // also have to list "isResumeFirst", because that flag stays among the controls.
  const { session, ...controls } = barControls({ ...backlog, ...change });
  const names = Object.entries({ ...controls, ...(session && { [session]: true }) })
    .filter(([, isShown]) => isShown)
    .map(([name]) => name);
  // Both lists are sorted, so a row may name its buttons in any order, and their order on the
  // screen isn't tested.
  expect(names.sort()).toEqual(shown.sort());
});

/**
 * The first two values come from openCardState, the last two from openCardLine. Without a line the
 * third is undefined and the fourth is left out.
 */
type ShownStatus = [label: string | null, tone: string, text: string | undefined, textTone?: string];

/** Tests the status above the buttons, and which button is filled. */
it.each<[string, string, Partial<CardSession>, ShownStatus, ReturnType<typeof leadingButton>]>([
  ["works", "in-progress", {}, ["Running", "running", "Thinking...", "running"], null],
  [
    "asks something",
    "in-progress",
    { needsInput: true },
    ["Needs input", "blocked", "Needs input: the agent waits for your answer", "blocked"],
    null,
  ],
  [
    "has finished",
    "review",
    { state: "review" },
    ["Review", "review", "Awaiting review", "neutral"],
    "complete",
  ],
  [
    "asks something in Review",
    "review",
    { state: "review", needsInput: true },
    ["Needs input", "blocked", "Needs input: the agent waits for your answer", "blocked"],
    null,
  ],
  [
    "has failed",
    "review",
    { state: "failed", alive: false },
    ["Failed", "blocked", "Failed — the agent exited with an error.", "blocked"],
    "resume",
  ],
  [
    "was stopped",
    "in-progress",
    { state: "paused", alive: false },
    ["Paused", "neutral", undefined],
    "resume",
  ],
  [
    "ended with the server",
    "review",
    { state: "paused", alive: false, interruptedAt: "2026-01-01" },
    ["Paused", "neutral", "Session interrupted", "neutral"],
    "resume",
  ],
])("shows the status and the next step of a card whose agent %s", (_, columnId, part, standing, leading) => {
  // A row with an empty part relies on the fixture's defaults, which have to describe a running
  // agent.
  const session = cardSession(part);
  const situation = {
    card: { isolation: "worktree", baseRef: "main" } as const,
    session,
    isAtGate: columnId === "review",
  };
  const { label, tone } = openCardState(situation);
  const line = openCardLine(situation);
  // The line's tone is added only if there is a line. A stopped agent therefore gives three
  // values, as its row expects.
  expect([label, tone, line?.text, ...(line ? [line.tone] : [])]).toEqual(standing);
  const { state: sessionState, needsInput } = session;
  // Being live rules out "start", so each row gets past that early answer to the choice between
  // "complete", "resume" and null. The failed agent in Review yields "resume": a known session
  // state counts before the column.
  const bar = { ...backlog, columnId, sessionState, needsInput, isLive: true };
  expect(leadingButton(bar)).toBe(leading);
  // If the terminal's placeholder offers to resume, only that button is filled.
  expect(leadingButton({ ...bar, offersResume: true })).toBeNull();
});

// Two rows in Progress differ only in isLive. Without it, "start" is offered and leads. With it,
// "resume" is offered, but no session state is known, so nothing is filled.
it.each<[string, Partial<BarSituation>, ReturnType<typeof leadingButton>]>([
  ["in Backlog", {}, "start"],
  ["in Backlog with a conversation", { sessionState: "paused" }, "start"],
  ["in Progress that never ran", { columnId: "in-progress" }, "start"],
  ["in Progress of whose session nothing is known yet", { columnId: "in-progress", isLive: true }, null],
  ["in Done", { columnId: "done", sessionState: "completed" }, null],
  ["in Review that a colleague's agent worked on", { columnId: "review", isStartedElsewhere: true }, null],
  ["in Review", { columnId: "review", sessionState: "review", isLive: true }, "complete"],
  [
    "in Review whose completion asks something",
    { columnId: "review", sessionState: "review", isLive: true, hasAnswers: true },
    null,
  ],
])("fills the button for the next step of a card %s", (_, change, leading) => {
  expect(leadingButton({ ...backlog, ...change })).toBe(leading);
});
