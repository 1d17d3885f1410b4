/*
 * Runs the real program against a bench cloud, a bench Google account and an agent whose model
 * answers are scripted, then checks what the brain load and the project scan leave in the cloud.
 * The three shared variables are replaced before each test, so no entries, runs or files carry
 * over. A load test scripts the answers, adds sources, stores a profile on the machine and only
 * then starts a run or a server. Tests that interrupt a run first wait for the agent to receive a
 * given prompt, because a signal sent earlier could miss the run.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it } from "vitest";
import type { BrainLoadProfile } from "../../common/records/brain-load.js";
import {
  agentEvent,
  agentLog,
  apiOf,
  GOOGLE_DOCUMENT,
  type GoogleAccount,
  makeDocx,
  makePdf,
  openGoogleAccount,
  openSandbox,
  openTeamCloud,
  runProgram,
  type Sandbox,
  startProgram,
  startServer,
  steerAgent,
  type TeamCloud,
} from "../bench/index.js";

const PDF = "application/pdf";
const WORD = "application/vnd.openxmlformats-officedocument.wordprocessingml.document";

/**
 * Only the "contracts" folder is listed for Drive, which is also the default parent in addFile.
 * Files placed elsewhere need a changed profile or another source to be found.
 */
const setup: BrainLoadProfile = {
  clientSlug: "acme",
  clientName: "Acme",
  sources: {
    geminiNotes: { enabled: true, folderIds: [] },
    drive: { folderIds: ["contracts"], fileIds: [] },
    gmail: { labelIds: [], query: "" },
  },
  domains: ["acme.test"],
  agent: { agentId: "claude", model: null },
  schedule: "manual",
  backfillFrom: "2026-01-01",
  itemCap: 50,
  saveTo: null,
};

let cloud: TeamCloud;
let google: GoogleAccount;
let sandbox: Sandbox;
beforeEach(async () => {
  // Both must be open before openMachine, which reads the cloud's URL and token and the account's
  // environment.
  [cloud, google] = await Promise.all([openTeamCloud(), openGoogleAccount()]);
  cloud.brains.brains.push({ slug: "acme", name: "Acme", projects: [] });
  sandbox = await openMachine();
  answerWith([]);
});

/**
 * The default token is read at call time, so a second machine opened without an argument acts for
 * the same cloud user as the first.
 */
async function openMachine(token = cloud.token): Promise<Sandbox> {
  cloud.tokens.add(token);
  const machine = openSandbox({ env: google.env });
  const settings = { enabled: true, workersUrl: cloud.url, mcpTransport: "http", apiToken: token };
  await runProgram(machine, ["config", "set", "cloud", JSON.stringify(settings)]);
  google.connect(machine.dataDir);
  return machine;
}

/**
 * Writes the profile straight into the data directory. A second call for the same slug overwrites
 * the first, which is how a test widens the folders between runs.
 */
function store(machine: Sandbox, profile: BrainLoadProfile): void {
  const folder = join(machine.dataDir, "brain-load", profile.clientSlug);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, "config.json"), JSON.stringify(profile));
}

/** The sentence that a source contains. A fact must quote its source word for word. */
const quoteOf = (name: string) => `The ${name} team works with nine brown warehouses.`;

/**
 * Builds the full script for one machine's agent. A source sentence in the prompt selects the
 * answer that quotes it, so each known source yields exactly one fact.
 */
function answerWith(answers: { match: string; fail?: string; delayMs?: number }[], machine = sandbox): void {
  const names = ["mail", "meeting", "guide", "offer", "plan", "older", "late"];
  const candidates = names.map((name) => ({
    match: quoteOf(name),
    system: "You extract durable",
    answer: {
      candidates: [
        {
          kind: "fact",
          title: `Fact of the ${name}`,
          statement: quoteOf(name),
          date: "2026-02-03",
          speakers: [],
          evidence: quoteOf(name),
          confidence: 0.9,
        },
      ],
    },
  }));
  // One verdict with index 0 is enough, since no scripted extraction returns more than one
  // candidate.
  const verdict = { index: 0, supported: true, aboutClient: true, speakerCorrect: true, reason: "" };
  const rest = [
    { system: "You extract durable", answer: { candidates: [] } },
    { system: "You check candidate", answer: { results: [verdict] } },
    { system: "relevance profile of one client", answer: { profile: "Warehouses matter." } },
  ];
  // Order matters: a test's own failures and delays come before the normal answers, and the empty
  // extraction comes after them. Placed earlier, that general answer would also fit prompts that
  // contain a known sentence.
  steerAgent(machine.agentDir, { printAnswers: [...answers, ...candidates, ...rest] });
}

function addFile(id: string, mimeType: string, content: string | Uint8Array, more = {}): void {
  const modifiedTime = "2026-02-03T10:00:00.000Z";
  // The extra fields are spread last so that they can override the name, parent and modification
  // time.
  google.files.push({ id, name: id, mimeType, modifiedTime, parent: "contracts", content, ...more });
}

const load = (machine = sandbox) =>
  runProgram(machine, ["brain-load", "run", "--client", "acme"], { timeoutMs: 60_000 });
/**
 * Sorted, so that comparisons do not depend on the order in which a run saves its entries.
 */
const titles = () => cloud.brains.entries.map(({ title }) => title).toSorted();
const modelCalls = () => agentLog(sandbox.agentDir).filter(({ event }) => event === "print").length;

it("reads every kind of source once, and later only what a new folder adds", async () => {
  const headers = {
    From: "Bo <bo@acme.test>",
    To: "us@team.test",
    Date: "Tue, 3 Feb 2026 10:00:00 +0000",
    Subject: "Stock",
  };
  const at = Date.parse("2026-02-03T10:00:00Z");
  google.mails.push(
    {
      id: "m1",
      threadId: "t",
      at: at - 1_000,
      headers: { ...headers, "Message-ID": "<1@acme.test>" },
      body: "Hello there.",
    },
    {
      id: "m2",
      threadId: "t",
      at,
      headers: { ...headers, "Message-ID": "<2@acme.test>" },
      body: quoteOf("mail"),
    },
  );
  // The parent is not among the Drive folders of the profile, so this document has to come in as
  // meeting notes.
  addFile("notes", GOOGLE_DOCUMENT, `Invited bo@acme.test\n\n${quoteOf("meeting")}`, {
    name: "Call 2026/02/03 - Notes by Gemini",
    parent: "meetings",
  });
  addFile("guide", GOOGLE_DOCUMENT, quoteOf("guide"));
  addFile("offer", WORD, makeDocx([quoteOf("offer")]));
  addFile("plan", PDF, makePdf([quoteOf("plan")]));
  store(sandbox, setup);

  const first = await load();
  expect(first).toMatchObject({ code: 0, stderr: "" });
  // Six items are two mails, the notes and three Drive files. The mail "Hello there." matches no
  // known sentence and gets the empty extraction, hence five entries.
  expect(first.stdout).toBe(
    "Run run-1: scanned 6, skipped 0, sent to the model 6, created 5, updated 0, superseded 0, unchanged 0, dropped 0, failed 0.\n",
  );
  expect(titles()).toEqual(
    ["guide", "mail", "meeting", "offer", "plan"].map((name) => `Fact of the ${name}`),
  );
  expect(cloud.brains.entries).toContainEqual(
    expect.objectContaining({
      evidence: quoteOf("offer"),
      sources: [expect.objectContaining({ key: "drive:offer", url: "https://drive.example/offer" })],
    }),
  );

  const calls = modelCalls();
  expect((await load()).stdout).toContain("sent to the model 0,");
  expect(modelCalls()).toBe(calls);

  // Two hours older than the files already loaded. A run that looked only for changes after the
  // newest known file would miss it.
  addFile("older", GOOGLE_DOCUMENT, quoteOf("older"), {
    modifiedTime: "2026-02-03T08:00:00.000Z",
    parent: "archive",
  });
  store(sandbox, {
    ...setup,
    sources: { ...setup.sources, drive: { folderIds: ["contracts", "archive"], fileIds: [] } },
  });
  expect((await load()).stdout).toContain("sent to the model 1, created 1,");
  expect(titles()).toContain("Fact of the older");
});

it("gives up only on items that are faulty themselves, and only after three runs", async () => {
  const failing = ["first", "second"].map(quoteOf);
  answerWith(failing.map((match) => ({ match, fail: "Prompt is too long" })));
  addFile("bad-1", GOOGLE_DOCUMENT, quoteOf("first"));
  addFile("bad-2", GOOGLE_DOCUMENT, quoteOf("second"));
  addFile("broken", PDF, "no PDF");
  // "late" has a scripted fact, so if the truncated text reached the model, an extra title would
  // show up at the end of the test.
  addFile("cut", GOOGLE_DOCUMENT, quoteOf("late"), { breaksOff: true });
  addFile("guide", GOOGLE_DOCUMENT, quoteOf("guide"));
  store(sandbox, setup);

  // The model gets bad-1, bad-2 and guide, and only guide succeeds. The next two runs send just
  // the two failing files again, and the fourth sends none.
  expect((await load()).stdout).toContain("scanned 5, skipped 0, sent to the model 3, created 1,");
  expect((await load()).stdout).toContain("sent to the model 2, created 0,");
  expect((await load()).stdout).toContain("sent to the model 2, created 0,");
  const calls = modelCalls();
  const fourth = (await load()).stdout;
  expect(fourth).toContain("sent to the model 0,");
  expect(modelCalls()).toBe(calls);
  expect(titles()).toEqual(["Fact of the guide"]);
});

async function serve(machine: Sandbox, env: Record<string, string> = {}) {
  const server = await startServer(machine, { env });
  const api = apiOf(server);
  return { server, api };
}

it("reports an interrupted run to the cloud after a restart, and can then run again", async () => {
  const hang = { match: quoteOf("guide"), delayMs: 60_000 };
  answerWith([hang]);
  addFile("guide", GOOGLE_DOCUMENT, quoteOf("guide"));
  store(sandbox, setup);
  const first = await serve(sandbox);
  await first.api.brainLoad.syncNow.mutate({ clientSlug: "acme" });
  await agentEvent(sandbox.agentDir, "print", ({ prompt }) => String(prompt).includes(hang.match));
  // SIGTERM is refused while a load runs, so the server stays up and the test goes on to SIGINT.
  first.server.child.kill("SIGTERM");
  await first.server.waitForOutput("refused SIGTERM: a brain load runs for acme (run run-1)");

  // Leaves the finish report unanswered, so the cloud still lists the run as running after the
  // server has ended. The route must answer again before the second server starts.
  const answerAgain = cloud.replace("POST /api/projects/acme/brain-load/runs/run-1/finish", { silent: true });
  first.server.child.kill("SIGINT");
  await first.server.ended;
  answerAgain();
  expect(cloud.brains.runs[0]?.status).toBe("running");

  // Drops the 60-second delay, which would outlast the 30-second poll below.
  answerWith([]);
  const second = await serve(sandbox);
  await expect
    .poll(() => cloud.brains.runs[0])
    .toMatchObject({
      status: "failed",
      counts: { failed: [{ item: "app", reason: "shutdown" }] },
    });
  // The fact appears now, so the interrupted run did not mark the guide as done.
  await second.api.brainLoad.syncNow.mutate({ clientSlug: "acme" });
  await expect.poll(titles, { timeout: 30_000 }).toEqual(["Fact of the guide"]);
});

it("marks a run as failed if the user interrupts it in the terminal", async () => {
  answerWith([{ match: quoteOf("guide"), delayMs: 60_000 }]);
  addFile("guide", GOOGLE_DOCUMENT, quoteOf("guide"));
  store(sandbox, setup);
  const run = startProgram(sandbox, ["brain-load", "run", "--client", "acme"]);
  await agentEvent(sandbox.agentDir, "print", ({ prompt }) => String(prompt).includes(quoteOf("guide")));
  run.child.kill("SIGINT");
  // 130 is the usual exit code after SIGINT, 128 plus 2. Here the cloud answers, so the run is
  // marked as failed without a restart.
  expect((await run.ended).code).toBe(130);
  expect(cloud.brains.runs[0]?.status).toBe("failed");
});

/** Returns a time zone in which it is about noon. */
function noon(): string {
  // Ranges from -11 to 12, which the Etc zones cover.
  const ahead = 12 - new Date().getUTCHours();
  // Etc names have inverted signs: Etc/GMT-9 is nine hours ahead of UTC. At 03 UTC the offset is 9
  // and gives Etc/GMT-9; at 20 UTC it is -8 and gives Etc/GMT+8. Both show 12 o'clock.
  return ahead < 0 ? `Etc/GMT+${-ahead}` : `Etc/GMT-${ahead}`;
}

it("runs a daily setup on only one of the user's machines, and reports that on the other", async () => {
  const other = await openMachine();
  answerWith([{ match: quoteOf("guide"), delayMs: 60_000 }]);
  addFile("guide", GOOGLE_DOCUMENT, quoteOf("guide"));
  for (const machine of [sandbox, other]) store(machine, { ...setup, schedule: "daily" });
  const first = await serve(sandbox, { TZ: noon() });
  // The first machine must be in the middle of its run before the second server starts, or either
  // could take the run.
  await agentEvent(sandbox.agentDir, "print", ({ prompt }) => String(prompt).includes(quoteOf("guide")));
  const { api } = await serve(other, { TZ: noon() });
  await expect
    .poll(() => cloud.requestsTo("GET /api/projects/acme/brain-load/runs").length)
    .toBeGreaterThan(1);
  const { jobId } = await api.brainLoad.syncNow.mutate({ clientSlug: "acme" });
  await expect
    .poll(() => api.brainLoad.job.query({ jobId }))
    .toMatchObject({ status: "failed", error: "Already running (by Ana)." });
  // The array must match in length too, so the second machine added no run of its own. The trigger
  // shows that the server started this one without a sync request.
  expect(cloud.brains.runs).toMatchObject([{ trigger: "catch-up" }]);
  first.server.child.kill("SIGINT");
  await first.server.ended;
});

it("checks each entry of a project once, and moves facts about the client to the client", async () => {
  const ids = Array.from({ length: 120 }, (_, index) => `entry-${index}`);
  cloud.brains.memories.set(
    "shop",
    ids.map((id) => ({ id, type: "fact", title: id, body: id, scope: "project" })),
  );
  cloud.brains.brains[0]?.projects.push("shop");
  // Twelve of the 120 ids end in 7, from entry-7 to entry-117. Every answer lists all ids,
  // including those outside the batch being judged.
  const results = ids.map((id) => ({ id, clientFact: id.endsWith("7"), reason: "About the client." }));
  // The half-second delay keeps the first batch open long enough for the second start to be
  // rejected and the stop to arrive.
  steerAgent(sandbox.agentDir, {
    printAnswers: [{ system: "You sort memory", delayMs: 500, answer: { results } }],
  });
  const { brain } = (await serve(sandbox)).api;
  const project = "shop";
  await brain.scanStart.mutate({ project });
  await expect(brain.scanStart.mutate({ project })).rejects.toThrow("A scan of shop is already running.");
  await agentEvent(sandbox.agentDir, "print");
  await brain.scanStop.mutate({ project });
  const status = () => brain.scanStatus.query({ project });
  // The batch in progress is still counted after the stop: entries 0 to 49 contain five ids that
  // end in 7.
  await expect
    .poll(status)
    .toEqual({ state: "stopped", judged: 50, total: 120, found: 5, reason: "Stopped." });

  await brain.scanStart.mutate({ project });
  // The second scan covers only the 70 entries left, so judged and total start afresh, while found
  // adds seven to the earlier five.
  await expect.poll(status, { timeout: 30_000 }).toEqual({ state: "done", judged: 70, total: 70, found: 12 });
  // entry-8 was not judged a client fact, so it is skipped rather than moved or reported as
  // failed.
  expect(await brain.scanMove.mutate({ project, ids: ["entry-7", "entry-8"] })).toEqual({
    moved: ["entry-7"],
    skipped: ["entry-8"],
    failed: [],
  });
  expect(cloud.brains.memories.get("acme")).toMatchObject([{ id: "entry-7" }]);
  // A moved entry leaves the findings, so twelve become eleven.
  expect(await status()).toMatchObject({ found: 11 });
});
