import { expect, it } from "vitest";
import { runFixture } from "./fixtures/run-fixture.js";

it("a process left over fails the test that left it, and only that one", async () => {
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
