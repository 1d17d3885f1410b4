/*
 * Runs the command line program as separate processes and compares exit code, standard output and
 * standard error, mostly word for word. A new sandbox replaces the shared one before each test,
 * and the helpers work on whichever is current. What a command stored is then checked by reading
 * the data directory or by opening the same stores inside the test process, which also prepares
 * states such as sessions. Other tests damage files, kill writers or run many of them at once, to
 * prove that nothing reported as stored gets lost.
 */
import { spawnSync } from "node:child_process";
import { mkdirSync, readdirSync, readFileSync, statSync, truncateSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { build, stop } from "esbuild";
import { beforeAll, beforeEach, describe, expect, it } from "vitest";
import { createServerContext } from "../../server/boot/create-server-context.js";
import { loadConfig } from "../../server/store/config.js";
import {
  fileSandbox,
  makeRepo,
  openSandbox,
  runProgram,
  type Sandbox,
  startProgram,
} from "../bench/index.js";

/**
 * The helpers below read this variable when they are called, so they need the hook to have run and
 * can't be used while the tests are being collected.
 */
let sandbox: Sandbox;
beforeEach(() => {
  sandbox = openSandbox({ apply: true });
});

/**
 * Returns the result unchecked, for commands that are expected to fail.
 */
const plenara = (...words: string[]) => runProgram(sandbox, words);

/** Runs a command that must succeed, and returns its output. */
async function answer(...words: string[]): Promise<string> {
  const { code, stdout, stderr } = await plenara(...words);
  // Code and error text are compared together, so a failing command shows its message and not just
  // a number.
  expect({ code, stderr }).toEqual({ code: 0, stderr: "" });
  return stdout;
}

function makeFolder(name: string): string {
  const folder = join(sandbox.home, name);
  mkdirSync(folder, { recursive: true });
  return folder;
}

/** Returns all files of the data directory with their contents. */
function dataFiles(): Record<string, string> {
  // The recursive listing holds directories too, with paths relative to the data directory. The
  // next line drops the directories, which can't be read as files.
  const names = readdirSync(sandbox.dataDir, { recursive: true, encoding: "utf8" });
  const files = names.filter((name) => statSync(join(sandbox.dataDir, name)).isFile());
  // latin1 turns each byte into one character, so equal strings mean equal bytes, even where a
  // file isn't valid UTF-8.
  return Object.fromEntries(files.map((name) => [name, readFileSync(join(sandbox.dataDir, name), "latin1")]));
}

/**
 * Builds new stores on each call, so the cards come from what other processes have stored and not
 * from an instance opened earlier.
 */
async function openBoard(project: string) {
  return createServerContext(await loadConfig()).getBoardManager(project);
}

describe("projects", () => {
  it("starts without projects, and writes the default configuration", async () => {
    expect(await answer("list")).toBe("No projects registered.\n");
    // Comparing the keys as an array fixes their order as well. If the file is missing, parsing
    // the empty text throws.
    expect(Object.keys(JSON.parse(dataFiles()["config.json"] ?? ""))).toEqual([
      "defaultAgent",
      "theme",
      "port",
      "defaultColumns",
      "maxConcurrentTasks",
      "coworkerHandoffEnabled",
      "content",
    ]);
  });

  it("can be added and removed, and a refused command changes no file", async () => {
    const site = makeFolder("site");
    const japanese = makeFolder("日本語");
    expect(await answer("add", site, "-n", "Client Site (2)")).toBe(
      `Added project "Client Site (2)" (${site})\n`,
    );
    // Without -n, the project takes the name of its folder.
    expect(await answer("add", japanese)).toBe(`Added project "日本語" (${japanese})\n`);

    const before = dataFiles();
    // This name has no letters that the slug could keep, so the slug is generated. The test has to
    // read it from the folder's name.
    const slug = readdirSync(join(sandbox.dataDir, "projects")).find((name) => name.startsWith("project-"));
    const list = `. These are there, each with its slug:\n  Client Site (2) (client-site-2)\n  日本語 (${slug})`;
    // Each entry pairs the words of a command with its complete error. "client site 2" differs
    // from "Client Site (2)", but both become the slug client-site-2, so the second is refused.
    // remove expects a slug, which is why the path isn't found.
    const refused: [string[], string][] = [
      [
        ["add", site, "-n", "Client Site (2)"],
        `Duplicate repo path: "${site}" is already registered as "Client Site (2)"`,
      ],
      [
        ["add", makeFolder("other"), "-n", "client site 2"],
        'A project named "client-site-2" is already on this machine. Choose another name.',
      ],
      [["remove", site], `Project "${site}" not found${list}`],
      [["add", join(sandbox.home, "stie")], `There is no folder ${join(sandbox.home, "stie")}.`],
    ];
    for (const [words, sentence] of refused) {
      expect(await plenara(...words)).toMatchObject({ code: 1, stdout: "", stderr: `${sentence}\n` });
    }
    // Compares names and bytes of all files with the state before the refusals, so even a harmless
    // rewrite with other content would fail.
    expect(dataFiles()).toEqual(before);

    expect(await answer("remove", "client-site-2")).toBe('Removed project "client-site-2"\n');
    expect(await answer("list")).toBe(`  日本語 (${japanese}) — running: 0, review: 0\n`);
  });
});

describe("sessions", () => {
  it("are counted, and listed on one line each, whatever text an agent reports", async () => {
    await answer("add", makeFolder("site"));
    await answer("add", makeFolder("quiet"));
    // The sessions are written through the store, with no agent running. The commands then have to
    // find them in the files.
    const sessions = await createServerContext(await loadConfig()).getSessionManager("site");
    for (const [task, state] of [
      ["aaaaa", "running"],
      ["bbbbb", "paused"],
      ["ccccc", "completed"],
    ] as const) {
      await sessions.create(task, "/work");
      await sessions.setState(task, state);
    }
    // The text holds a line break and the escape sequence that clears a terminal. The status must
    // print "Reading [2J the tests": one space replaces the break and the escape character, and
    // the rest is harmless plain text.
    await sessions.updateActivity("aaaaa", "Reading\n\u001b[2J the tests");

    // Only aaaaa counts as running. The paused session is in neither number.
    expect(await answer("list")).toContain(" — running: 1, review: 0\n");
    // The exact comparison also proves what is left out: the completed session ccccc, and the
    // project quiet, which has no sessions.
    expect(await answer("status")).toBe(
      "\nsite:\n  aaaaa [running] — Reading [2J the tests\n  bbbbb [paused] — no activity\n",
    );

    // A damaged file doesn't hide the other projects, and never counts as empty.
    const path = join(sandbox.dataDir, "projects/site/sessions.json");
    // A lone brace isn't valid JSON, so reading the sessions has to fail.
    writeFileSync(path, "{");
    const stderr = `${path} exists but could not be read; refusing to overwrite it.\n`;
    const quiet = `  quiet (${join(sandbox.home, "quiet")}) — running: 0, review: 0\n`;
    // The readable project still goes to standard output, while the exit code and the error report
    // the damaged one.
    expect(await plenara("list")).toMatchObject({ code: 1, stdout: quiet, stderr });
    expect(await plenara("status")).toMatchObject({ code: 1, stdout: "", stderr });
    expect(await plenara("sessions")).toMatchObject({ code: 1, stdout: "", stderr });

    const meta = join(sandbox.dataDir, "projects/site/meta.json");
    writeFileSync(meta, "{");
    const damage = expect.stringContaining(`The project "site" can't be shown: ${meta} can't be read.`);
    // Now the project's own description is damaged too. list still shows the other project, and
    // task must refuse to work on this one.
    expect(await plenara("list")).toMatchObject({ code: 1, stdout: quiet, stderr: damage });
    expect(await plenara("task", "site", "Fix it")).toMatchObject({ code: 1, stderr: damage });
  });
});

describe("cards", () => {
  it("are created from a prompt", async () => {
    await answer("add", makeFolder("site"));
    // The repeated sentence has 16 characters, so the first line has 80. The title takes the first
    // 60 of them and ends in "Fix the foot", well before the line break.
    const prompt = `${"Fix the footer. ".repeat(5)}\nAll of it.`;
    await answer("config", "set", "cardDefaults", '{"autoCommit":false,"model":"sonnet"}');
    // This folder is no git repository, so the base "next" is stored as given. In the repository
    // below, the unknown base "nowhere" is refused.
    const said = await answer("task", "site", prompt, "--direct", "--base", "next");
    const [card] = await (await openBoard("site")).getCards();
    expect(card).toMatchObject({ prompt, columnId: "backlog", isolation: "direct", baseRef: "next" });
    // The first two values come from the card defaults set above. The third isn't among them and
    // has to keep its own default.
    expect(card).toMatchObject({ autoCommit: false, model: "sonnet", dangerouslySkipPermissions: true });
    expect(card?.title).toBe(prompt.slice(0, 60));
    expect(said).toBe(`Created card ${card?.id}: "${card?.title}"\n`);
    await answer("add", await makeRepo({ sandbox, at: join(sandbox.home, "shop") }));
    await answer("task", "shop", "Fix it", "--base", "main");
    for (const [words, stderr] of [
      [["sight", "Fix it"], 'Project "sight" not found. These are there, each with its slug:\n'],
      [["shop", " "], "The task has no prompt. "],
      [["shop", "Fix it", "--base", "nowhere"], "No branch or commit nowhere in the project's repository"],
    ] as const) {
      const refused = { code: 1, stderr: expect.stringContaining(stderr) };
      expect(await plenara("task", ...words)).toMatchObject(refused);
    }
    // Only the accepted task left a card. The blank prompt and the unknown base stored nothing.
    expect(await (await openBoard("shop")).getCards()).toHaveLength(1);
  });

  const program = join(fileSandbox().root, "card-writer.mjs");
  // Bundles the writer once for both tests below, because they start it forty times. The result is
  // a single file that Node can run from the sandbox without finding the sources.
  beforeAll(async () => {
    const source = resolve(import.meta.dirname, "card-writer.fixture.ts");
    await build({ entryPoints: [source], outfile: program, bundle: true, platform: "node", format: "esm" });
    // Ends esbuild's helper process, which would otherwise stay alive after the build.
    await stop();
  });
  // Drops what follows the last line break. In complete output that is an empty string, and after
  // a kill it may be half an id: "a1\nb2\nc" gives a1 and b2.
  const idsIn = (output: string) => output.split("\n").slice(0, -1);

  it("are all stored when twenty processes add some while another one moves a card", async () => {
    await answer("add", makeFolder("site"));
    await answer("task", "site", "Move me");
    const board = await openBoard("site");
    const [moving] = await board.getCards();
    if (!moving) throw new Error("no card");

    let isWriting = true;
    const writers = Array.from({ length: 20 }, () =>
      runProgram(sandbox, ["site", "10"], { program, timeoutMs: 50_000 }),
    );
    // The flag is cleared on failure too. Otherwise a failing writer would leave the loop below
    // running.
    const written = Promise.all(writers).finally(() => {
      isWriting = false;
    });
    let column = "";
    while (isWriting) {
      // The first round yields "done", a real change for a card that starts in the backlog. After
      // that the columns alternate.
      column = column === "done" ? "backlog" : "done";
      await board.moveCard(moving.id, column);
      // The pause gives the writers a chance between two moves and lets this process notice that
      // they have ended.
      await sleep(5);
    }
    const results = await written;
    expect(results.map(({ stderr }) => stderr).join("")).toBe("");
    const reported = results.flatMap(({ stdout }) => idsIn(stdout));
    // Twenty processes with ten cards each.
    expect(reported).toHaveLength(200);

    const cards = await (await openBoard("site")).getCards();
    // The order of parallel writers isn't fixed, so both lists are sorted. A lost card and a
    // doubled one would both show, as exactly 201 ids are expected.
    expect(cards.map(({ id }) => id).sort()).toEqual([...reported, moving.id].sort());
    // The last move must have survived as well: no writer may have put back an older state of the
    // card.
    expect(cards.find(({ id }) => id === moving.id)?.columnId).toBe(column);
  });

  it("are kept if the process that adds them is killed, and the next command works", async () => {
    // Each process gets its own project, so every kill is a separate trial whose leftovers don't
    // affect the others.
    const projects = Array.from({ length: 20 }, (_, index) => `p${index}`);
    const { registry } = createServerContext(await loadConfig());
    for (const project of projects) await registry.add("", project);

    await Promise.all(
      projects.map(async (project, index) => {
        // The count is far too high to be reached, so the process is still adding cards when it is
        // killed.
        const running = startProgram(sandbox, [project, "100000"], { program });
        await running.waitForOutput("\n", 40_000);
        // The delays run from 0 to 57 milliseconds, so that the kills hit different moments of a
        // write.
        await sleep(3 * index);
        const { stdout } = await running.kill();
        // Whatever the killed process left behind, such as an unfinished write, must not block the
        // next command.
        const { code, stderr } = await runProgram(sandbox, ["task", project, "Next"], { timeoutMs: 40_000 });
        expect({ code, stderr }).toEqual({ code: 0, stderr: "" });
        const stored = (await (await openBoard(project)).getCards()).map(({ id }) => id);
        // More cards than reported may exist: the one named "Next", and one that was stored just
        // before its id could be printed. None of the reported ones may be missing.
        expect(stored).toEqual(expect.arrayContaining(idsIn(stdout)));
      }),
    );
  });
});

describe("settings", () => {
  // Each row holds a title, the key with its value, the reply to set and the reply to get. 8080 is
  // read as JSON and becomes a number, while light isn't JSON and stays text, so it is shown in
  // quotes. Secret fields are left out at any depth shown here, and a key that is itself secret is
  // only said to be set.
  it.each([
    ["a number", ["port", "8080"], "Set port = 8080\n", "8080\n"],
    ["plain text", ["theme", "light"], 'Set theme = "light"\n', '"light"\n'],
    [
      "a cloud with its token",
      ["cloud", '{"enabled":true,"workersUrl":"","apiToken":"hidden"}'],
      "Set cloud\n",
      '{\n  "enabled": true,\n  "workersUrl": ""\n}\n',
    ],
    ["a secret", ["studioToken", "hidden"], "Set studioToken\n", "studioToken is set, and is not shown.\n"],
    [
      "a section that holds a secret",
      ["models", '{"providers":{"openai":{"apiKey":"hidden"}}}'],
      "Set models\n",
      '{\n  "providers": {\n    "openai": {}\n  }\n}\n',
    ],
  ])("store %s, and never show a secret", async (_, [key = "", value = ""], said, shown) => {
    expect(await answer("config", "set", key, value)).toBe(said);
    expect(await answer("config", "get", key)).toBe(shown);
    // Hiding must not mean losing, so the secret has to be in the file. For these rows only the
    // secret is searched for, because the file may lay out the JSON differently.
    expect(dataFiles()["config.json"]).toContain(value.includes("hidden") ? "hidden" : value);
    expect(await answer("config", "get")).not.toContain("hidden");
  });

  it.each([
    [["set", "port"], "Usage: plenara config set <key> <value>"],
    [
      ["set", "port", "banana"],
      'The port can\'t be "banana". Choose a number from 1 to 65535, for example: plenara config set port 7890',
    ],
    [["show"], 'Unknown action: show. Use "get" or "set".'],
  ])("refuse %j", async (words, sentence) => {
    expect(await plenara("config", ...words)).toMatchObject({ code: 1, stdout: "", stderr: `${sentence}\n` });
  });
});

describe("a damaged configuration", () => {
  let path: string;
  // Runs after the hook of the whole file, so the sandbox is already there. The project has to be
  // added before the file is cut, since the stores need a readable configuration.
  beforeEach(async () => {
    await createServerContext(await loadConfig()).registry.add("", "site");
    path = join(sandbox.dataDir, "config.json");
    // Half of a JSON object lacks its closing brace, so it can't be parsed.
    truncateSync(path, Math.floor(statSync(path).size / 2));
  });

  it("stops every command that needs it, and stays as it is", async () => {
    const before = dataFiles();
    // The empty list is the program without any command. It needs the configuration like the
    // others.
    const commands = [
      [],
      ["add", makeFolder("other")],
      ["remove", "site"],
      ["list"],
      ["status"],
      ["task", "site", "Fix it"],
      ["config", "get"],
      ["config", "set", "port", "1"],
    ];
    // The commands can run side by side, because none of them may write anything.
    const results = await Promise.all(commands.map((words) => plenara(...words)));
    for (const result of results) {
      const stderr = `${path} exists but could not be read; refusing to overwrite it.\n`;
      expect(result).toMatchObject({ code: 1, stdout: "", stderr });
    }
    expect(dataFiles()).toEqual(before);
  });

  // These answers don't depend on the configuration: versions, help and mistakes in the arguments
  // come first. doctor does look at it, but reports the damage as a finding after its other
  // checks. The pattern /^$/ accepts only empty output.
  it.each([
    [["--version"], 0, /^\d+\.\d+\.\d+\n$/, /^$/],
    [["help"], 0, /^Usage: plenara .*\n {2}task /s, /^$/],
    [["task", "--help"], 0, /--direct/, /^$/],
    [["lsit"], 1, /^$/, /unknown command 'lsit'/],
    [["add"], 1, /^$/, /missing required argument 'dir'\nUsage: plenara add \[options\] <dir>\n$/],
    [["doctor"], 1, /^ {2}\[ok {2}\] git/, /config\.json exists but could not be read/],
    [["task", "site", "Fix it", "--begin"], 1, /^$/, /unknown option '--begin'/],
  ])("doesn't stop %j", async (words, code, stdout, stderr) => {
    expect(await plenara(...words)).toMatchObject({
      code,
      stdout: expect.stringMatching(stdout),
      stderr: expect.stringMatching(stderr),
    });
  });
});

it("exits quietly if the reader of its output is gone", async () => {
  const { registry } = createServerContext(await loadConfig());
  // Each name has 100,000 characters, so the list is longer than a pipe usually holds and the
  // program is still writing when the reader leaves.
  for (let i = 0; i < 3; i++) await registry.add("", `${i} ${"x".repeat(100_000)}`, null, `p${i}`);
  const program = resolve(import.meta.dirname, "../../dist/cli.js");
  // head ends after five bytes. PIPESTATUS[0] is the exit code of the program and not that of
  // head, and the backslash keeps JavaScript from filling in the braces itself.
  const script = `set -o pipefail; "$1" "$2" list | head -c 5; echo " \${PIPESTATUS[0]}"`;
  const shell = spawnSync("bash", ["-c", script, "bash", process.execPath, program], {
    env: sandbox.env,
    encoding: "utf8",
  });
  // The five bytes are two spaces, the slug's or name's first digit, a space and an x. The second
  // 0 is the exit code that echo adds.
  expect(shell).toMatchObject({ stdout: "  0 x 0\n", stderr: "" });
});

it("refuses to start the server in a card's terminal, because it would end with that card", async () => {
  // Takes the place of the shared sandbox, because the variable that names the surrounding card
  // must be in the environment of the program.
  const sandbox = openSandbox({ apply: true, env: { PLENARA_AGENT_CARD: "a1b2c" } });
  const ctx = createServerContext(await loadConfig());
  await ctx.registry.add("", "Shop");
  // The card named by the variable gets a session in a registered project, so it refers to
  // something that exists.
  await (await ctx.getSessionManager("shop")).create("a1b2c", "/none");
  expect(await runProgram(sandbox, ["--no-open"])).toMatchObject({
    code: 1,
    stderr: "Ask the user to start Plenara; here it would end with this card.\n",
  });
});
