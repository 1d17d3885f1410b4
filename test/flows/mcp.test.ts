/*
 * Runs the program's tool servers as separate processes and talks to them over standard input and
 * output, through a client or with raw JSON lines. The board tests share one setup: a repository
 * added as a project, a running server, and tool processes that reach it by its URL under one
 * session name, so their cards count together. The remaining tests cover the studio, marketing and
 * editor tools, where the server is killed or absent or no cloud is configured. Many checks
 * compare the whole answer, because that text is what an agent has to act on, so rewording an
 * answer breaks them.
 */
import { cpSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { describe, expect, it } from "vitest";
import {
  GREETING,
  git,
  makeRepo,
  openFennick,
  openMcpClient,
  openSandbox,
  readMessages,
  runProgram,
  type Sandbox,
  startServer,
} from "../bench/index.js";

/**
 * The folder is named "shop" because boardTools passes that slug and the tests read projects/shop.
 * Calling openTools again starts a further process against the same server.
 */
async function openBoardSite() {
  const sandbox = openSandbox();
  const repo = await makeRepo({ sandbox, at: join(sandbox.home, "shop") });
  await runProgram(sandbox, ["add", repo]);
  const server = await startServer(sandbox);
  return { sandbox, repo, server, openTools: () => boardTools(sandbox, server.url) };
}

function boardTools(sandbox: Sandbox, url: string, options: { program?: string } = {}) {
  const args = ["board-mcp", "--url", url, "--slug", "shop", "--session", "lead"];
  return openMcpClient(sandbox, args, options);
}

/** Returns the ids in "Created 2 cards in Backlog: <id> <title>, <id> <title>." */
const idsIn = (text: string) => Array.from(text.matchAll(/[:,] (\S+) /g), ([, id = ""]) => id);

describe("the board's tools", () => {
  it("let an agent create, start and complete cards", async () => {
    const { repo, openTools } = await openBoardSite();
    const agent = await openTools();
    const cards = [
      { title: "Write it", prompt: "write: new.txt new\ncommit: Add it" },
      { title: "Check it", prompt: "reply: Checked." },
    ];
    const made = await agent.callTool("board_create_cards", { cards });
    // The ids come from the answer itself: "Created 2 cards in Backlog: a1 Write it, b2 Check it."
    // gives a1 and b2. A title with a comma followed by two words would add a false id, so the
    // titles here have none.
    const [first = "", second = ""] = idsIn(made.text);
    expect(made).toEqual({
      text: `Created 2 cards in Backlog: ${first} Write it, ${second} Check it.`,
      isError: false,
    });
    expect(await agent.callTool("board_add_dependency", { cardId: second, after: first })).toEqual({
      text: `Card ${second} now waits for ${first}.`,
      isError: false,
    });
    // The second card waits for the first, which isn't done, so starting it has to fail.
    expect(await agent.callTool("board_start_card", { cardId: second })).toMatchObject({ isError: true });
    expect(await agent.callTool("board_start_card", { cardId: first })).toEqual({
      text: `Started card ${first}. Follow it with board_card_status.`,
      isError: false,
    });

    const columns = async () => {
      const status: { column: string }[] = JSON.parse((await agent.callTool("board_card_status")).text);
      return status.map(({ column }) => column);
    };
    // The columns come in the order of creation. The second card staying in Backlog shows that
    // reaching Review does not yet release a waiting card; completing the first one does.
    await expect.poll(columns, { timeout: 60_000 }).toEqual(["Review", "Backlog"]);
    // The card reaches Review shortly before its agent's turn is over. Until then, the tool refuses to complete it.
    await expect
      .poll(() => agent.callTool("board_complete_card", { cardId: first }), { timeout: 60_000 })
      .toEqual({
        text: `Completed card ${first}: it is in Done and its branch is merged. Started: "Check it" (${second}).`,
        isError: false,
      });
    // Reading the file from main proves the merge in git, apart from what the tool claims.
    expect(await git(repo, "show", "main:new.txt")).toBe("new");
    // Nothing here starts the second card by hand. It gets to Review because completing the first
    // card started it.
    await expect.poll(columns, { timeout: 60_000 }).toEqual(["Done", "Review"]);
    expect(await agent.end()).toMatchObject({ code: 0, stderr: "" });
  });

  it("return the server's own error, and work again after the server was restarted", async () => {
    const { sandbox, server, openTools } = await openBoardSite();
    const agent = await openTools();
    const card = { title: "A", prompt: "B", marrowbyIssueKey: "acme 7" };
    expect(await agent.callTool("board_create_cards", { cards: [card] })).toEqual({
      text: "A Marrowby ticket key looks like ACME-SHOP-42",
      isError: true,
    });
    expect(await agent.callTool("board_complete_card", { cardId: "abcde" })).toEqual({
      text: "Card abcde was not made by this session; it can run only the cards it made",
      isError: true,
    });

    await server.stop();
    expect(await agent.callTool("board_list_cards")).toEqual({
      text: `connect ECONNREFUSED 127.0.0.1:${server.port}. Plenara isn't running. Its cards are safe. Ask the user to start it.`,
      isError: true,
    });
    // The tool process keeps the URL it was started with, so the new server must take the same
    // port.
    await startServer(sandbox, { port: server.port });
    // The empty list also shows that the card with the malformed key was not stored.
    expect(await agent.callTool("board_list_cards")).toEqual({ text: "[]", isError: false });
  });

  it("explain what an interrupted call may have done, and create no card twice if it is repeated", async () => {
    const { sandbox, server, openTools } = await openBoardSite();
    const agent = await openTools();
    // The titles differ, so a card that was created twice shows up as a repeated title.
    const cards = Array.from({ length: 12 }, (_, index) => ({ title: `Card ${index}`, prompt: "Do it" }));
    const board = join(sandbox.dataDir, "projects/shop/board.json");
    const titles = (): string[] =>
      JSON.parse(readFileSync(board, "utf8")).cards.map(({ title }: { title: string }) => title);
    // This is not awaited yet, because the call has to be still open when the server is killed.
    const making = agent.callTool("board_create_cards", { cards });
    // Waiting for more than three titles in the board file means that at least four cards are
    // stored at the kill. The repeated call then meets cards that exist already.
    await expect.poll(() => titles().length).toBeGreaterThan(3);
    await server.kill();
    expect(await making).toEqual({
      text: "socket hang up. The change may have been made anyway. Check with board_card_status before you try again.",
      isError: true,
    });
    await startServer(sandbox, { port: server.port });
    expect((await agent.callTool("board_create_cards", { cards })).text).toMatch(/^Created 12 cards/);
    // Both lists are sorted, as the order doesn't matter here. Their lengths must agree too, so a
    // thirteenth card would fail the test, as would a missing one.
    expect(titles().sort()).toEqual(cards.map(({ title }) => title).sort());
  });

  it("limit the number of a session's cards, even if several processes create cards at once", async () => {
    const { openTools } = await openBoardSite();
    // The three processes share the session "lead", so the limit must hold across them and can't
    // be a count kept inside one process.
    const agents = await Promise.all([openTools(), openTools(), openTools()]);
    const cards = Array.from({ length: 20 }, (_, index) => ({ title: `Card ${index}`, prompt: "Do it" }));
    // This call is refused as a whole. If its 20 cards were counted, fewer than 50 would be left
    // for the calls below.
    const refused = await agents[0]?.callTool("board_create_cards", { cards, baseRef: "nowhere" });
    expect(refused?.text).toBe("No branch or commit nowhere in the project's repository");
    // Together the calls ask for 3 × 20 = 60 cards, ten more than the session may make.
    const answers = await Promise.all(agents.map((agent) => agent.callTool("board_create_cards", { cards })));
    // Which process is cut short depends on timing, hence the sorting. The counts are strings, but
    // with two digits each they sort as numbers would: 10 + 20 + 20 = 50.
    const counts = answers.map(({ text }) => /^Created (\d+)/.exec(text)?.[1]).sort();
    expect(counts).toEqual(["10", "20", "20"]);
    // Reaching the limit is reported as a normal answer with zero cards, not as an error.
    expect(
      await agents[1]?.callTool("board_create_cards", { cards: [{ title: "More", prompt: "B" }] }),
    ).toEqual({
      text: "Created 0 cards in Backlog: . 1 more were refused: this session has made the most cards it may (50).",
      isError: false,
    });
  });

  it("keep working while a build replaces the program's files", async () => {
    const { sandbox, server } = await openBoardSite();
    const dist = join(sandbox.root, "dist");
    const withoutPage = (path: string) => !path.endsWith("web-ui");
    // The path is resolved from the working directory, so the program must be built and the tests
    // run from the folder that holds dist. The copy lets the test delete the files without harming
    // that build.
    cpSync(resolve("dist"), dist, { recursive: true, filter: withoutPage });
    // Node looks for packages in the parent folders of a module, so the copied program finds them
    // through this link.
    symlinkSync(resolve("node_modules"), join(sandbox.root, "node_modules"));
    // With "type": "module" in the nearest package.json, Node loads the copied .js files as ES
    // modules.
    writeFileSync(join(sandbox.root, "package.json"), '{"name":"plenara","type":"module"}');
    const agent = await boardTools(sandbox, server.url, { program: join(dist, "cli.js") });
    // The process is running by now. Code that it tried to load from dist after this point would
    // be gone, so the calls below check that it needs none.
    rmSync(dist, { recursive: true });
    expect((await agent.callTool("board_list_cards")).text).toBe("[]");
    expect((await agent.callTool("board_start_card", { cardId: "abcde" })).isError).toBe(true);
    expect(await agent.end()).toMatchObject({ code: 0, stderr: "" });
  });

  it("keep standard output clean, and answer everything that was asked before the input ended", async () => {
    const { sandbox, server } = await openBoardSite();
    // The start moves an old data directory, and logs that.
    mkdirSync(join(sandbox.home, ".orvello"));
    writeFileSync(join(sandbox.home, ".orvello/config.json"), "{");
    const call = (id: number, name: string) =>
      `${JSON.stringify({ jsonrpc: "2.0", id, method: "tools/call", params: { name } })}\n`;
    const args = ["board-mcp", "--url", server.url, "--slug", "shop", "--session", "s"];
    // The input is handed over in one piece and ends after the third call. The process therefore
    // has to finish its open calls before it exits.
    const { code, stdout, stderr } = await runProgram(sandbox, args, {
      input: GREETING + call(1, "board_list_cards") + call(2, "board_add_note") + call(3, "board_what"),
      env: { PLENARA_DATA_DIR: undefined },
    });
    expect(code).toBe(0);
    expect(stderr).toContain(".orvello");
    // The agent keeps its tools despite a damaged configuration.
    expect(stderr).toContain("config.json exists but could not be read");
    // Answers are looked up by id, so their order doesn't matter. Object() keeps the lookup from
    // throwing on a message without a result.
    const texts = new Map(
      readMessages(stdout).map(({ id, result }) => [id, Object(result).content?.[0].text]),
    );
    expect([1, 2, 3].map((id) => texts.get(id))).toEqual([
      "[]",
      "This session has no card of its own to note on.",
      "Unknown tool: board_what",
    ]);
  });
});

it("warns that a studio job may have started before the server stopped", async () => {
  const sandbox = openSandbox();
  const fennick = await openFennick();
  const studio = { studioBaseUrl: fennick.url, studioToken: fennick.token };
  writeFileSync(join(sandbox.dataDir, "config.json"), JSON.stringify(studio));
  const server = await startServer(sandbox);
  const agent = await openMcpClient(sandbox, [
    "studio-mcp",
    "--url",
    server.url,
    "--worktree",
    await makeRepo({ sandbox }),
  ]);
  // A function, because the same order is placed twice: once with the server killed midway, and
  // once with no server at all.
  const order = () => agent.callTool("studio_generate", { cartridgeId: "image", out: "a.png" });
  // The service records the job but leaves the request unanswered, so the order is still open when
  // the server is killed.
  fennick.replace("POST /api/jobs", { silent: true, isDone: true });
  const ordering = order();
  await expect.poll(() => fennick.jobs.size).toBe(1);
  await server.kill();
  expect(await ordering).toEqual({
    text: "socket hang up. The job may have started anyway, and each job costs money.",
    isError: true,
  });
  // Now the connection itself is refused, so this order can't have started a job, and the advice
  // is simply to start the program.
  expect((await order()).text).toMatch(/ECONNREFUSED .* Plenara isn't running\. Ask the user to start it\.$/);
});

describe("the marketing tools", () => {
  it("work without a server and with a damaged configuration", async () => {
    const sandbox = openSandbox();
    const config = join(sandbox.dataDir, "config.json");
    writeFileSync(config, "{");
    // The surplus arguments must not stop the tool server from starting.
    const agent = await openMcpClient(sandbox, ["marketing-tools-mcp", "--whatever", "more"]);
    const { tools } = Object(await agent.request("tools/list"));
    expect(tools.map(({ name }: { name: string }) => name)).toEqual([
      "ads_budget_split",
      "social_schedule",
      "social_copy_check",
      "email_plan_volume",
      "email_html_check",
      "content_counts",
    ]);
    expect(tools[0].inputSchema).toEqual({
      type: "object",
      properties: {
        monthlyBudget: { type: "number", description: "Monthly budget in whole dollars" },
        consider: {
          type: "array",
          maxItems: 5,
          items: {
            type: "string",
            enum: ["google-search", "google-shopping", "google-pmax", "meta", "linkedin"],
          },
          description: "The platforms to consider",
        },
      },
      required: ["monthlyBudget", "consider"],
    });
    // This is a million characters and, with é taking two bytes in UTF-8, 1.5 million bytes. The
    // message arrives in many chunks, and a border between two may fall inside an é.
    const text = "é ".repeat(500_000);
    expect(await agent.callTool("content_counts", { text, extra: 1 })).toEqual({
      text: '{"words":500000}',
      isError: false,
    });
    // The missing text and the numeric keyword are reported in one answer, so an agent can correct
    // both at once.
    expect(await agent.callTool("content_counts", { keyword: 7 })).toEqual({
      text: expect.stringMatching(/^Invalid input\. text: .+; keyword: .+/),
      isError: true,
    });
    expect(await agent.end()).toMatchObject({ code: 0, stderr: "" });
    // The damaged file must be left as it was, not replaced by defaults.
    expect(readFileSync(config, "utf8")).toBe("{");
  });
});

it("explains why the tool servers for editors exit if there is no team cloud", async () => {
  const sandbox = openSandbox();
  // An exit without a cloud counts as success, and standard output stays empty because it is
  // reserved for protocol messages.
  const said = { code: 0, stdout: "" };
  expect(await runProgram(sandbox, ["docs-mcp"])).toEqual({
    ...said,
    signal: null,
    stderr: "docs-mcp: cloud not configured; exiting.\n",
  });
  expect(await runProgram(sandbox, ["memory-mcp", "--slug", "shop"])).toMatchObject({
    ...said,
    stderr: "memory-mcp: cloud not configured; exiting.\n",
  });
  const { stdout } = await runProgram(sandbox, ["--help"]);
  expect(stdout).toMatch(/board-mcp/);
  expect(stdout).toMatch(/docs-mcp/);
  expect(stdout).not.toMatch(/memory-mcp|marketing-tools-mcp/);
});
