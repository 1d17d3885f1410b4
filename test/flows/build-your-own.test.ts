/*
 * Takes a card's finished session through the server's API until it is a submitted chip. The agent
 * follows literal orders such as `write:` and `reply:`, so the test decides exactly which files
 * the package and its test runs contain. The steps build on each other: a submission is refused
 * until a finished test run exists for the current package. A crash and a lost answer come just
 * before the end, and must still leave exactly one submitted draft.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { openTeamCloud, runProgram } from "../bench/index.js";
import { openSite } from "./session-server.js";

const eventually = <T>(read: () => T) => expect.poll(read, { timeout: 30_000 });
/**
 * Turns a refusal into its message and a success into "", so both outcomes can be compared as
 * plain strings.
 */
const sentenceOf = (call: Promise<unknown>) =>
  call.then(
    () => "",
    (error: Error) => error.message,
  );

const MANIFEST = {
  id: "follow-up",
  label: "Follow-up",
  family: "marketing",
  description: "Writes to a client again.",
  tools: ["Read", "Write"],
};

/** The request that the stand-in agent gets when the user tests the chip. */
const requestFor = (client: string) =>
  `For ${client}\nwrite: output/result.md # Hello\nwrite: output/notes.docx x\nreply: Written.`;

/** The instructions that make the stand-in agent write a chip package. */
const packageOrders = (skill: string, more: Record<string, unknown> = {}) =>
  [
    `write: output/chip/chip.json ${JSON.stringify({ ...MANIFEST, ...more }).replaceAll("\\n", "\\\\n")}`,
    `write: output/chip/skill/SKILL.md ${skill}`,
    "reply: Try it.",
  ].join("\n");

it("turns a card's session into a chip, tests it, and submits it for review even after a crash", async () => {
  const site = await openSite();
  const cloud = await openTeamCloud();
  const { drafts } = cloud.registry;
  const settings = { enabled: true, workersUrl: cloud.url, apiToken: cloud.token };
  await runProgram(site.sandbox, ["config", "set", "cloud", JSON.stringify(settings)]);
  let { api, crash } = await site.serve();

  const cardId = await site.addCard({
    prompt: "write: notes.md Of Robin\ncommit: Notes\nwrite: plan.md Plan\nreply: # All done",
  });
  const session = { slug: "site", cardId };
  expect(await api.coworker.canTurnIntoSkill.query(session)).toBe(false);
  await api.session.start.mutate(session);
  await eventually(async () => (await site.record(cardId))?.state).toBe("review");
  expect(await api.coworker.canTurnIntoSkill.query(session)).toBe(true);

  // The run gets a card of its own, and that card can't be turned into a chip again.
  const run = await api.coworker.startBuildYourOwn.mutate({ fromSession: session });
  expect(await api.coworker.canTurnIntoSkill.query(run)).toBe(false);
  const runs = join(site.sandbox.dataDir, "chip-runs");
  const source = join(runs, readdirSync(runs)[0] ?? "", "source");
  const text = readFileSync(join(source, "session.md"), "utf8");
  // The agent's "# All done" must arrive escaped, or it would read as a heading of the transcript,
  // like "## Person".
  expect(text).toContain("## Person\n\nwrite: notes.md Of Robin");
  expect(text).toContain("\\# All done");
  expect(readFileSync(join(source, "files/notes.md"), "utf8")).toBe("Of Robin\n");
  // `plan.md` was written after the commit, so this covers committed and uncommitted files. The
  // group with `\n` is needed because a dot doesn't match a line break.
  expect(readFileSync(join(source, "files.md"), "utf8")).toMatch(/notes\.md: copied(.|\n)*plan\.md: copied/);

  const { itemId } = run;
  const state = () => api.coworker.draftPackage.query({ itemId });
  const report = (words: string) =>
    api.session.sendText.mutate({ taskId: run.cardId, slug: run.slug, text: words });
  const isThrough = async (id: string) =>
    (await state()).testRuns.find((test) => test.itemId === id)?.finished;
  const test = (request: string) => api.coworker.testDraftChip.mutate({ itemId, request });
  const submit = () => sentenceOf(api.coworker.submitDraftChip.mutate({ itemId }));

  expect(await state()).toMatchObject({ problem: "The Agent hasn't written a chip package yet." });
  // The later spread replaces the whole list of tools, so the manifest asks for "Bash" alone and
  // is refused.
  await report(packageOrders("Say hello.", { tools: ["Bash"] }));
  await eventually(async () => JSON.stringify(await state())).toContain('asks for the tool \\"Bash\\"');
  await report(packageOrders("Say hello."));
  await eventually(state).toMatchObject({ ok: true, pkg: { files: [{ content: "Say hello.\n" }] } });
  expect(await submit()).toBe("Run a test first, so the reviewer can see what this chip does.");

  const first = await test(requestFor("a bakery"));
  await eventually(() => isThrough(first.itemId)).toBe(true);
  expect((await state()).testRuns).toMatchObject([
    { current: true, leftOut: [{ path: "notes.docx", reason: "the reviewer can't open this type of file" }] },
  ]);
  await report(packageOrders("Say hello twice."));
  // The agent writes the files one after the other, and the first one hasn't changed.
  await eventually(state).toMatchObject({ pkg: { files: [{ content: "Say hello twice.\n" }] } });
  // The run is kept but no longer counts, because the skill's text changed after it.
  expect((await state()).testRuns).toMatchObject([{ current: false }]);
  expect(await submit()).toMatch(/^Run a test of the current version first/);
  const second = await test(requestFor("a florist"));
  await eventually(() => isThrough(second.itemId)).toBe(true);

  await crash();
  // `state`, `report`, `test` and `submit` read the variable `api` when they are called, so after
  // this assignment they reach the new server.
  ({ api } = await site.serve());
  // The registry stores the draft, but then Plenara gets no answer from it.
  drafts.losesNextAnswer = true;
  let answerAgain: (() => void) | undefined;
  // `??=` installs the dropped answer once, even if the draft is sent again. From then on the
  // server can't look up its submissions either, until `answerAgain` restores the route.
  cloud.handle("PUT /api/capabilities/*/draft", () => {
    answerAgain ??= cloud.replace("GET /api/capabilities/submissions", { drop: true });
    return undefined;
  });
  expect(await submit()).not.toBe("");
  answerAgain?.();
  expect(drafts.open).toMatchObject([{ id: "follow-up", status: "draft" }]);
  // Two submissions at once must both succeed. `toMatchObject` also compares an array's length, so
  // a second draft would fail the check below.
  expect(await Promise.all([submit(), submit()])).toEqual(["", ""]);
  expect(drafts.open).toMatchObject([
    {
      id: "follow-up",
      status: "submitted",
      files: [{ path: "SKILL.md", content: "Say hello twice.\n" }],
      testRuns: [
        {
          request: requestFor("a florist"),
          summary: "Written.",
          files: [{ path: "result.md", contentType: "text/markdown", base64: btoa("# Hello\n") }],
        },
      ],
    },
  ]);
  expect(await state()).toMatchObject({ review: { status: "submitted" } });
  expect(await submit()).toBe("");
});
