/*
 * Tests the test bench itself: `servePage` has to answer the page's calls from a map of procedures
 * and record them, and a page error that no test announced has to fail its flow.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { runFixture } from "../bench/fixtures/run-fixture.js";
import { expectPageError, fileSandbox, openPage, servePage } from "../bench/index.js";

it("answers the page's calls in place of a server", async () => {
  writeFileSync(join(fileSandbox().tmpDir, "index.html"), "<p>page</p>");
  const { url, procedures, calls } = await servePage({ "a.list": () => [1] }, fileSandbox().tmpDir);
  const page = await openPage(url);
  const call = (names: string, body: string) =>
    page.evaluate(
      async ([path, text]) => {
        const headers = { "content-type": "application/json" };
        // A batch joins the procedure names with commas and keys the inputs by position. Here "1"
        // belongs to `a.add`, while `a.list` at position 0 gets no input.
        const answer = await fetch(`/trpc/${path}?batch=1`, { method: "POST", body: text, headers });
        return answer.json();
      },
      [names, body],
    );
  // The answer is added after the page has opened, which shows that the map is read at the time of
  // a call.
  procedures.set("a.add", (input) => ({ added: input }));
  expect(await call("a.list,a.add", '{"1":{"b":2}}')).toMatchObject([
    { result: { data: [1] } },
    { result: { data: { added: { b: 2 } } } },
  ]);
  expect(calls.map(({ procedure }) => procedure)).toEqual(["a.list", "a.add"]);
  // A procedure without an answer gives a 404, and the page reports it as an error.
  expectPageError(page, "404");
  expect(await call("a.none", "{}")).toMatchObject([
    { error: { message: "The test has no answer to a.none" } },
  ]);
});

it("fails a flow whose page reports an unexpected error", async () => {
  const tests = await runFixture("page-errors");
  expect(tests).toMatchObject([
    { title: "console", status: "failed", failure: expect.stringContaining("shown in the console") },
    { title: "uncaught", status: "failed", failure: expect.stringContaining("thrown by the page") },
    { title: "expected", status: "passed" },
  ]);
});
