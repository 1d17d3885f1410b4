/*
 * Runs a fixture file of five tests and checks that a process left running fails the test that
 * started it, not its neighbours, and that the error shows its id and command.
 */
import { expect, it } from "vitest";
import { runFixture } from "./fixtures/run-fixture.js";

it("fails exactly the test that left a process running", async () => {
  const tests = await runFixture("left-overs");
  expect(tests.map(({ title, status }) => `${title.split(":")[0]} ${status}`)).toEqual([
    "innocent passed",
    "innocent passed",
    "guilty failed",
    "guilty failed",
    "innocent passed",
  ]);
  expect(tests[2]?.failure).toMatch(/Left running after the test:\n {2}\d+ sleep 73/);
  expect(tests[3]?.failure).toMatch(/Left running after the test:\n {2}\d+ sleep 74/);
});
