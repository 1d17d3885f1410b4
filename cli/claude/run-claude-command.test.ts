/*
 * Runs the whole command against a real HTTP server on this machine that gives prepared answers,
 * while functions stand in for tmux, git, the disk and the user. A scene replaces only the answers
 * or functions it is about. The helper run then returns the exit code, the requested changes in
 * order and the printed lines. The table compares all three, so a case also fails on a change that
 * it doesn't list.
 */
import { createServer } from "node:http";
import { expect, it, onTestFinished } from "vitest";
import { freePort } from "../../test/bench/index.js";
import { serverRpcClient } from "../server-client.js";
import { runClaudeCommand } from "./run-claude-command.js";
import type { RunDeps } from "./run-deps.js";

/**
 * The title equals the name that run passes to the command. There is no answer for
 * board.createCard, so the scenes are about a card that already exists.
 */
const card = {
  id: "a1b2c",
  title: "Fix tax",
  columnId: "in-progress",
  isolation: "direct",
  autoReview: true,
};
const session = { taskId: "a1b2c", state: "running", claudeSessionId: "talk", alive: true };

/** The server's answers by procedure. An answer with a message is a refusal. */
const usualAnswers = {
  "project.get": { slug: "site", teamworkFlags: { assignees: false } },
  "config.get": {},
  "board.getCards": [card],
  "board.getCard": { ...card, columnId: "review" },
  "board.getColumns": [{ id: "review", title: "Review" }],
  "session.list": { a1b2c: session },
  "session.get": { ...session, state: "review" },
  "session.start": session,
  "session.resume": session,
  "session.sendText": { delivered: true },
  "session.allowSecondAgent": { ok: true },
};
/**
 * Takes its keys from the usual answers, so a misspelt procedure in a scene is a type error.
 */
type Answers = Partial<Record<keyof typeof usualAnswers, unknown>>;

/**
 * Scenes must use this very object and not a copy, because answerTo recognizes it by identity.
 */
const elsewhere = {
  message: "Kim has begun this card on another machine. Start an agent here as well?",
  data: { cause: { type: "BEGUN_ELSEWHERE", owner: "Kim" } },
};

/** Starts a server. Returns its port, and the names of all changes that were requested. */
async function serve(more: Answers) {
  const answers = new Map<string, unknown>(Object.entries({ ...usualAnswers, ...more }));
  const changes: string[] = [];
  // Looks at the changes on each request, so an answer can depend on what was requested before.
  // The refusal in elsewhere holds until session.allowSecondAgent has been called; from then on
  // the same procedure answers with the session.
  const answerTo = (name: string) => {
    const isBeside = changes.includes("session.allowSecondAgent");
    const data = answers.get(name);
    return data === elsewhere && isBeside ? session : data;
  };
  const server = createServer((request, response) => {
    // Reduces the URL to the procedure: /trpc/session.get?input=1 becomes session.get.
    const name = request.url?.replace(/^\/trpc\/|\?.*$/g, "") ?? "";
    // tRPC sends mutations as POST and queries as GET. The name is noted before the answer is
    // chosen, so refused changes are listed too.
    if (request.method === "POST") changes.push(name);
    const data = answerTo(name);
    // A successful answer must therefore not have a field called message.
    const isRefusal = typeof data === "object" && data !== null && "message" in data;
    // A procedure without an answer gets a reply that can't be parsed, so a call that no scene
    // foresees doesn't pass for a success.
    if (!answers.has(name)) response.writeHead(500).end("No JSON");
    else response.end(JSON.stringify(isRefusal ? { error: data } : { result: { data } }));
  });
  const port = await freePort();
  await new Promise<void>((resolve) => server.listen(port, "127.0.0.1", resolve));
  // Ignores the error that close reports for a server that is already closed. A scene with
  // isServerGone needs this, because stop runs again when its test finishes.
  const stop = () => new Promise<void>((resolve) => void server.close(() => resolve()));
  onTestFinished(stop);
  return { port, changes, stop };
}

interface Scene {
  answers?: Answers;
  deps?: Partial<RunDeps>;
  words?: string[];
  /** Whether tmux has the card's session, check by check. The last answer repeats. */
  tmux?: boolean[];
  isServerGone?: boolean;
}

async function run({ answers = {}, deps = {}, words = [], tmux = [true], isServerGone }: Scene) {
  const { port, changes, stop } = await serve(answers);
  const lines: string[] = [];
  // A copy, because the checks below remove entries and the scene should stay as written.
  const left = [...tmux];
  const project = { slug: "site", repoPath: "/site", cloudSynced: false };
  const code = await runClaudeCommand(["name=Fix tax", ...words], {
    cwd: "/site",
    cliVersion: "1.2.0",
    isTTY: true,
    insideTmux: false,
    tmuxAvailable: async () => true,
    listProjects: async () => [project],
    resolveSlug: async (slug) => slug,
    folders: {
      realPath: async (path) => path,
      // Equals the project's repoPath, so resolveClaudeProject finds the project at once and asks
      // for no checkouts, origins or child repositories.
      topLevel: async () => "/site",
      mainCheckout: async () => null,
      originUrl: async () => null,
      childRepos: async () => null,
    },
    currentBranch: async () => "main",
    // The same version as cliVersion, so that no scene prints the warning about an older server.
    ensureServer: async () => ({ port, version: "1.2.0", isFreshlyBooted: false }),
    serverClient: serverRpcClient,
    // With [false, true], the first check finds no agent, so the command resumes or starts one,
    // and the later check finds it still running after the user leaves. With [true, false], the
    // command attaches and then finds that the session has ended.
    tmuxAlive: async () => (left.length > 1 ? left.shift() : left[0]) === true,
    waitForTmux: async () => true,
    tmuxPrefix: async () => "Ctrl-b",
    async attach() {
      // Stops the server only now, so the steps before attaching still get answers. The queries in
      // describeEnd then fail without an HTTP status, which shortens the message to "Session
      // ended."
      if (isServerGone) await stop();
      return 0;
    },
    worktreeDir: async () => "/trees/a1b2c",
    // A card without a living agent is therefore resumed, unless the scene says otherwise.
    transcriptExists: async () => true,
    confirmTrust: async () => false,
    // Declines by default, so a scene in which the user agrees has to say so.
    confirm: async () => false,
    // Returns at once, so loops that poll don't slow the tests down.
    sleep: async () => undefined,
    log: (line) => void lines.push(line),
    ...deps,
  });
  return { code, changes, lines };
}

const attaching = 'Attaching to card a1b2c "Fix tax". Ctrl-b d detaches.';
const detached = "Detached. The session keeps running. Reattach with the same command.";
const ended = "Session ended. Card a1b2c is in Review.";

// In "passes a refusal on", the error has no cause, so neither bringAgent nor resume handles it
// and its message is printed unchanged. In the scene with a second agent, confirm agrees only to
// the server's exact words, which also proves that they reach the user.
it.each<[string, Scene, { code?: number; changes?: string[]; lines: string[] }]>([
  ["attaches to a living agent", {}, { lines: [attaching, detached] }],
  [
    "says how to leave from within the person's own tmux",
    { deps: { insideTmux: true } },
    {
      lines: [
        'Attaching to card a1b2c "Fix tax". Ctrl-b Ctrl-b d detaches (your own tmux takes the first Ctrl-b).',
        detached,
      ],
    },
  ],
  [
    "reports a prompt that the agent didn't get",
    { words: ["prompt=Go on"], answers: { "session.sendText": { delivered: false } } },
    {
      changes: ["session.sendText"],
      lines: ["The prompt was not delivered. Type it in the session.", attaching, detached],
    },
  ],
  [
    "starts afresh when the server can't resume",
    {
      tmux: [false, true],
      answers: {
        "session.resume": { message: "Elsewhere.", data: { cause: { type: "NO_LOCAL_TRANSCRIPT" } } },
      },
    },
    {
      changes: ["session.resume", "session.start"],
      lines: [
        "The server has no transcript of this card's conversation on this machine, so a fresh session starts.",
        attaching,
        detached,
      ],
    },
  ],
  [
    "starts afresh without the conversation",
    { tmux: [false, true], deps: { transcriptExists: async () => false } },
    {
      changes: ["session.start"],
      lines: [
        "This card's conversation is not on this machine, so a fresh session starts.",
        attaching,
        detached,
      ],
    },
  ],
  [
    "passes a refusal on",
    { tmux: [false], answers: { "session.resume": { message: "Take over first." } } },
    { code: 1, changes: ["session.resume"], lines: ["Take over first."] },
  ],
  [
    "leaves a card to a colleague who has gone on with it",
    { tmux: [false], answers: { "session.resume": elsewhere } },
    { code: 1, changes: ["session.resume"], lines: ["Not started. Card a1b2c stays where it is."] },
  ],
  [
    "starts in addition to a colleague's agent if the user wants that",
    {
      tmux: [false, true],
      answers: { "session.resume": elsewhere },
      deps: { confirm: async (question) => question === elsewhere.message },
    },
    {
      changes: ["session.resume", "session.allowSecondAgent", "session.resume"],
      lines: [attaching, detached],
    },
  ],
  ["tells where the card went", { tmux: [true, false] }, { lines: [attaching, ended] }],
  [
    "tells how a failed agent ended",
    { tmux: [true, false], answers: { "session.get": { ...session, state: "failed", exitCode: 3 } } },
    { lines: [attaching, `${ended} Exit code 3.`] },
  ],
  [
    "ends without a server",
    { tmux: [true, false], isServerGone: true },
    { lines: [attaching, "Session ended."] },
  ],
  ["leaves it at tmux's own words", { deps: { attach: async () => 1 } }, { code: 1, lines: [attaching] }],
  [
    "gives up on a session that does not open",
    { deps: { waitForTmux: async () => false } },
    {
      code: 1,
      lines: ["The session for card a1b2c did not open in tmux within 10 s. Check the card on the board."],
    },
  ],
  [
    "does not take a card out of its worktree",
    { answers: { "board.getCards": [{ ...card, isolation: "worktree" }] } },
    {
      code: 1,
      lines: [
        "Card a1b2c runs in its worktree /trees/a1b2c. Use another name, or attach with: " +
          "tmux -L voxbury-a1b2c attach -t main.",
      ],
    },
  ],
  [
    "asks for tmux",
    { deps: { tmuxAvailable: async () => false } },
    {
      code: 1,
      lines: ["Install tmux first: plenara claude runs the session in tmux (macOS: brew install tmux)."],
    },
  ],
])("%s", async (_, scene, expected) => {
  // A case that leaves out code or changes expects 0 and no changes.
  expect(await run(scene)).toEqual({ code: 0, changes: [], ...expected });
});

// A prerelease ranks below its release, so 1.2.0-beta counts as older than 1.2.0.
it("warns if the server is older than the command", async () => {
  // Nothing is expected to listen on port 1, so the command fails right after the warning and the
  // test needs no further answers.
  const ensureServer = async () => ({ port: 1, version: "1.2.0-beta", isFreshlyBooted: false });
  const { code, lines } = await run({ deps: { ensureServer } });
  // The warning has to come first, so that the user sees it even though the command then fails.
  // The second line is matched by a pattern, because part of it is the wording of the connection
  // error.
  expect({ code, lines }).toEqual({
    code: 1,
    lines: [
      "The Plenara server is 1.2.0-beta, older than this command (1.2.0). Restart Plenara to get this version's fixes: " +
        "quit the desktop app, or stop and rerun the dev server.",
      expect.stringMatching(
        /^Could not reach plenara at 127\.0\.0\.1:1\. Start it and re-run\. \(.*ECONNREFUSED/,
      ),
    ],
  });
});
