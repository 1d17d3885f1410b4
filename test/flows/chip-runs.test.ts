import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { agentEvent, agentLog, releaseAgent, runProgram, steerAgent } from "../bench/index.js";
import { type CoworkSite, openCowork } from "./cowork-page.js";

/**
 * Reads again and again until the matcher passes, for at most 30 seconds. The resulting assertion
 * must be awaited, or the test would go on without it.
 */
const eventually = <T>(read: () => T) => expect.poll(read, { timeout: 30_000 });
const base64 = (text: string) => Buffer.from(text).toString("base64");

/**
 * The first two orders write the status file that the server turns into to-dos: `[x]` becomes
 * `completed` and `[~]` becomes `in_progress`.
 */
const GUIDANCE = [
  "write: .chip-status.md - [x] Read it",
  "append: .chip-status.md - [~] Write it",
  'write: output/result.html <h1>Plan</h1><ul><li>one</li><li>two</li></ul><img src="data:,">',
  "reply: Here it is.",
].join("\n");

/** Publishes a chip whose own guidance tells the stand-in agent what to do. */
function publish({ cloud }: CoworkSite, more: Record<string, unknown> = {}): void {
  const { registry } = cloud;
  // Replaces the whole list, so the last call decides what the next run sees. `more` is spread
  // last and overrides single facts of a chip that is otherwise valid.
  registry.chips = [
    {
      id: "plan",
      family: "marketing",
      label: "Plan",
      version: 2,
      hasSkill: true,
      briefGuidance: GUIDANCE,
      tools: null,
      dependsOn: [{ id: "base", version: 1 }],
      inputs: [
        { id: "client", label: "Client", type: "text", required: true },
        { id: "brief", label: "Brief", type: "file" },
        { id: "logo", label: "Logo", type: "file" },
      ],
      result: {
        formats: ["google-doc", "pdf", "page"],
        destinations: ["google-drive", "app", "gmail-draft"],
      },
      ...more,
    },
  ];
  // The key must match the chip's `id` and `version`, and the one below must match its entry in
  // `dependsOn`.
  registry.versions.set("plan@2", [{ path: "SKILL.md", content: "How to plan." }]);
  registry.versions.set("base@1", [{ path: "notes/a.md", content: "Basics." }]);
}

/**
 * The brief contains the client's name, so the file shows whose run it belongs to.
 */
const request = (client: string, format = "google-doc", destination = "google-drive") => ({
  chipId: "plan",
  values: { client },
  files: [
    { fieldId: "brief", name: "brief.txt", base64: base64(`Secrets of ${client}`) },
    { fieldId: "logo", name: "logo.png", base64: base64("png") },
  ],
  result: { format, destination },
});

it("runs a chip isolated in its own folder, and saves its result to Google Drive or as a Word file", async () => {
  const site = await openCowork();
  publish(site);
  const { sandbox, serve } = site;
  const { api } = await serve();
  const first = await api.coworker.runChip.mutate(request("Ada"));
  const start = await agentEvent(sandbox.agentDir, "start", ({ terminal }) => terminal === true);
  const args = Array.isArray(start.args) ? start.args.map(String) : [];
  expect(args).toEqual(expect.arrayContaining(["--restricted", "--strict-mcp-config"]));
  expect(args).not.toContain("--dangerously-skip-permissions");
  expect(start.env).not.toContain("VOXBURY_API_TOKEN");
  // An option's value is the argument after it. If the option were missing, `indexOf` would give
  // -1 and this would pick the first argument, and the read below would fail.
  const runDir = args[args.indexOf("--add-dir") + 1] ?? "";
  expect(readFileSync(join(runDir, "input/brief/brief.txt"), "utf8")).toBe("Secrets of Ada");
  const settings = JSON.parse(readFileSync(args[args.indexOf("--settings") + 1] ?? "", "utf8"));
  expect(settings.permissions.deny).toContain(`Edit(/${runDir}/**)`);
  expect(settings.permissions.blockReadsOutsideWorkingDirectories).toBe(true);

  const status = (card: typeof first) => api.coworker.sessionStatus.query(card);
  await eventually(async () => (await status(first)).todos).toEqual([
    { content: "Read it", status: "completed" },
    { content: "Write it", status: "in_progress" },
  ]);
  await eventually(async () => (await status(first)).files.map(({ name }) => name)).toContain("result.html");
  const { itemId } = first;
  const docUrl = "https://docs.google.com/document/d/1";
  steerAgent(sandbox.agentDir, { printAnswers: [{ match: "Google Doc", answer: { docUrl, ok: true } }] });
  // Two requests for the same result at the same time must share one delivery. Both get the same
  // document, and the log below has a single `print` event.
  const [made, joined] = await Promise.all([
    api.coworker.deliverRunResult.mutate({ itemId }),
    api.coworker.deliverRunResult.mutate({ itemId }),
  ]);
  expect([made, joined]).toEqual([
    { kind: "drive", url: docUrl },
    { kind: "drive", url: docUrl },
  ]);
  expect(agentLog(sandbox.agentDir).filter(({ event }) => event === "print")).toHaveLength(1);
  const { files } = await status(first);
  const path = files.find(({ name }) => name === "result.html")?.path ?? "";
  const saved = await api.coworker.saveRunFileToDocs.mutate({ itemId, path });
  // The result contains an `img`, and the answer tells the caller that the document lacks
  // pictures.
  expect(saved).toEqual({ url: docUrl, lacksPictures: true });

  // This address begins with Google's host name, but its host is a different one. It must not
  // count as a document, so the delivery ends with a Word file in the card's worktree.
  steerAgent(sandbox.agentDir, {
    printAnswers: [{ answer: { docUrl: "https://docs.google.com.evil.test/1" } }],
  });
  const local = await api.coworker.deliverRunResult.mutate({ itemId });
  expect(local).toEqual({ kind: "docx", path: join(sandbox.worktreeDir, first.cardId, "output/plan.docx") });

  // The next client's run must not see anything of this client's run.
  const before = await api.coworker.sessionTranscript.query(first);
  await api.session.approve.mutate({ slug: first.slug, taskId: first.cardId });
  // The run's input stays next to its result, so that the user can continue the work.
  expect(existsSync(runDir)).toBe(true);
  // The second run lists its own folder with all subfolders. If anything of the first run were in
  // there, `result.html` would show up in the listing.
  publish(site, { briefGuidance: "run: ls -R > listing.txt\nreply: Looked." });
  const second = await api.coworker.runChip.mutate(request("Bob"));
  await eventually(async () => (await status(second)).files.map(({ name }) => name)).toContain("listing.txt");
  const listing = readFileSync(join(sandbox.worktreeDir, second.cardId, "listing.txt"), "utf8");
  expect(listing).not.toContain("result.html");

  // The command removes the worktrees of completed cards, like the maintenance does. It must keep those that hold the
  // only copy of a result.
  expect((await runProgram(sandbox, ["worktrees", "--apply"])).stdout).toContain(
    "(is all there is of a result",
  );
  // The transcript must have the same turns as before the approval and the cleanup, and the result
  // must still be downloadable.
  expect(await api.coworker.sessionTranscript.query(first)).toMatchObject({ turns: before.turns });
  const [page] = (await status(first)).files.filter(({ name }) => name === "result.html");
  const { base64: bytes } = await api.coworker.downloadSessionFile.query({
    ...first,
    path: page?.path ?? "",
  });
  expect(Buffer.from(bytes, "base64").toString()).toContain("<h1>Plan</h1>");
});

it("leaves nothing behind if a chip can't run", async () => {
  const site = await openCowork();
  const { cloud, sandbox } = site;
  const { api } = await site.serve();
  // Turns the rejection into its message. If the run started after all, this would return the card
  // instead, and the comparison with a sentence would fail.
  const refusal = () => api.coworker.runChip.mutate(request("Ada")).catch((error: Error) => error.message);
  // Each entry spoils one fact of the valid chip. In the third, the chip has only the field `x`,
  // while the request still sends `client`.
  for (const [more, sentence] of [
    [{ orgEnabled: false }, "This chip is switched off."],
    [{ version: null }, "This chip has no published version."],
    [{ inputs: [{ id: "x", label: "X", type: "text" }] }, "There is no field called client."],
    [{ tools: ["Bash"] }, "Chips can't use that tool yet."],
    [{ dependsOn: [{ id: "..", version: 1 }] }, "unsafe capability id: .."],
  ] as const) {
    publish(site, more);
    expect(await refusal()).toBe(sentence);
  }
  // The chip is valid again, so the next two refusals can only come from the files of `base`:
  // first they can't be loaded, then one has a path that leads out of its folder.
  publish(site);
  const accept = cloud.replace("GET /api/capabilities/base/files", { status: 500 });
  expect(await refusal()).toBe("The team cloud has a problem (HTTP 500). Try again in a moment.");
  accept();
  cloud.registry.versions.set("base@1", [{ path: "../../x", content: "" }]);
  expect(await refusal()).toBe("unsafe path in capability base: ../../x");

  expect(await api.coworker.listItems.query()).toEqual([]);
  const runs = join(sandbox.dataDir, "chip-runs");
  // The folder may not exist if no run got far enough to create it. That counts as empty too.
  expect(existsSync(runs) ? readdirSync(runs) : []).toEqual([]);
});

it("makes a chip's preview on only one machine, and deletes the run afterwards", async () => {
  const site = await openCowork();
  publish(site);
  const { registry } = site.cloud;
  registry.samples.set("plan", { summary: "A plan for a bakery", input: {} });
  const server = await site.serve();
  const { api } = server;
  const { sandbox } = site;
  publish(site, { briefGuidance: "until: go\nwrite: output/result.md # Bakery" });
  // The first call claims the preview. The agent then waits for `go`, so the second call finds the
  // claim still held.
  expect(await api.capabilities.makePreview.mutate({ id: "plan" })).toEqual({ result: "started" });
  expect(await api.capabilities.makePreview.mutate({ id: "plan" })).toEqual({ result: "busy" });
  await agentEvent(sandbox.agentDir, "order", ({ verb }) => verb === "until");
  releaseAgent(sandbox.agentDir, "go");
  // The order's text is stored with a line break at its end, hence `# Bakery\n`.
  await eventually(() => registry.previews.get("plan")).toMatchObject({
    contentType: "text/markdown",
    base64: base64("# Bakery\n"),
  });
  // The folders are emptied some time after the preview has arrived, so this polls. The folders
  // themselves must remain, because `readdirSync` throws without them.
  for (const folder of ["chip-runs", "chip-settings"]) {
    await eventually(() => readdirSync(join(sandbox.dataDir, folder))).toEqual([]);
  }

  // If the server stops meanwhile, it releases its claim. Otherwise no other machine could make the preview until this
  // server starts again.
  publish(site, { briefGuidance: "until: never" });
  await api.capabilities.makePreview.mutate({ id: "plan" });
  // The log keeps the events of earlier runs. The first preview left one `until`, so this one
  // makes two, and the one after the restart makes three.
  await eventually(() => agentLog(sandbox.agentDir).filter(({ verb }) => verb === "until")).toHaveLength(2);
  await server.stop();
  // There is no polling here: by the time `stop` resolves, the claim must be released and the run
  // deleted.
  expect(registry.failedPreviews).toEqual(["plan"]);
  expect(readdirSync(join(sandbox.dataDir, "chip-runs"))).toEqual([]);

  // A killed server can't release its claim, so the next server on this machine does.
  const killed = await site.serve();
  await killed.api.capabilities.makePreview.mutate({ id: "plan" });
  await eventually(() => agentLog(sandbox.agentDir).filter(({ verb }) => verb === "until")).toHaveLength(3);
  await killed.kill();
  // Lets an agent that still waits for this word go on, now that its server is gone.
  releaseAgent(sandbox.agentDir, "never");
  // The claim must have outlived the server. Otherwise its disappearance below would prove nothing
  // about the next start.
  expect(registry.claims.has("plan")).toBe(true);
  await site.serve();
  await eventually(() => registry.claims.has("plan")).toBe(false);
});
