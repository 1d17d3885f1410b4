/*
 * Checks how the result of a finished run becomes either an answer or a reason for having none.
 * One table feeds failed runs and the other successful ones, and both pass each run to
 * claudeAnswer and answerOf, so the two functions can't drift apart. No agent is started, because
 * the runs are plain objects.
 */
import { expect, it } from "vitest";
import { answerOf, claudeAnswer, type FinishedRun } from "./claude-answer.js";

const LIMIT = "You've hit your limit · resets 3pm";
const refusal = JSON.stringify({ is_error: true, result: LIMIT });
/**
 * A row names only what differs from a run that ended well. Without `end`, errorOutput assumes
 * "exited" and leaves stderr as it is.
 */
const run = (more: Partial<FinishedRun>): FinishedRun => ({ exitCode: 0, stdout: "", stderr: "", ...more });

// Words of Claude's own come first, then the error output, then the last three printed lines:
// "a\nb\nc\nd\n" is trimmed and becomes "b c d". The exit code is named only if nothing else is
// left.
it.each<[string, Partial<FinishedRun>, string]>([
  ["a limit that is reached", { exitCode: 1, stdout: refusal }, LIMIT],
  ["the same from an agent that ends well", { stdout: refusal }, LIMIT],
  ["the same beside other complaints", { exitCode: 1, stdout: refusal, stderr: "a warning" }, LIMIT],
  [
    "an end without a result",
    { stdout: '{"is_error": true, "errors": ["No turns left"]}' },
    '["No turns left"]',
  ],
  ["an error without words", { stdout: '{"is_error": true}' }, "unknown error"],
  ["the error output", { exitCode: 3, stdout: "half", stderr: "no credit\n" }, "no credit"],
  ["the last lines", { exitCode: 3, stdout: "a\nb\nc\nd\n" }, "b c d"],
  [
    "a reply of a failed run",
    { exitCode: 3, stdout: '{"result": "Please run /login"}' },
    "Please run /login",
  ],
  ["nothing but a code", { exitCode: 3 }, "claude exited with code 3"],
  ["its time limit", { end: "timeout", exitCode: null }, "It took too long."],
  ["the same in the error output", { exitCode: null, stderr: "\n[timeout]" }, "It took too long."],
  ["nobody", { end: "not-started", exitCode: null, stderr: "E" }, "It could not be started: E"],
])("explains why there is no answer: %s", (_, more, reason) => {
  expect(claudeAnswer(run(more))).toMatchObject({ reason });
  expect(() => answerOf(run(more))).toThrow(`Claude could not answer: ${reason}`);
});

// A result that is neither text nor an object, such as 5, yields the whole trimmed output instead.
it.each([
  ['{"result": "Hi", "session_id": "s"}', { text: "Hi", sessionId: "s" }],
  ['{"result": {"a": 1}, "total_cost_usd": 0.5}', { text: '{"a":1}', sessionId: null, costUsd: 0.5 }],
  ['{"result": 5}\n', { text: '{"result": 5}', sessionId: null }],
  [" Hi \n", { text: "Hi", sessionId: null }],
])("reads the answer %s", (stdout, expected) => {
  expect(claudeAnswer(run({ stdout }))).toEqual(expected);
  // Unlike claudeAnswer, answerOf hands back the output untouched, with its JSON and its outer
  // spaces.
  expect(answerOf(run({ stdout }))).toBe(stdout);
});
