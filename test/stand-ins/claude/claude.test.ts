/*
 * Runs the `claude` command as its own process and checks what it shows, writes and logs. Every
 * test opens its own sandbox, whose environment is passed on to the programs it starts.
 * `openAgent` runs the agent inside tmux, for tests that read the screen and send keys, while
 * `runAgent` runs it without a terminal and returns its exit code and output. Tests steer the
 * agent through files in `agentDir` and wait on its log there. Settings are written before the
 * agent starts, and a test waits for a text or an event before it sends keys that depend on it.
 */
import { spawnSync } from "node:child_process";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { describe, expect, it } from "vitest";
import { openSandbox, type Sandbox } from "../../bench/sandbox.js";
import { agentEvent, agentLog, bytesReceived, releaseAgent, steerAgent } from "./control.js";

/**
 * One id serves several tests because conversations lie in the sandbox of the test. Its digits
 * matter in one place: replacing each 1 with 2 gives a second valid id that no conversation has.
 */
const SESSION = "11111111-1111-4111-8111-111111111111";

/** Starts an agent in a real tmux terminal, in its own folder. */
function openAgent(
  sandbox: Sandbox,
  args: string[] = [],
  { columns = 90, rows = 30, folder = workFolder(sandbox), program = ["claude", ...args] } = {},
) {
  // Every call must name the same socket (`-L`), or it would reach a different tmux server. `-f
  // /dev/null` keeps the user's tmux settings out, and `-u` makes tmux use UTF-8, which the
  // patterns with `─`, `❯` and `●` rely on. A tmux command that fails doesn't throw here.
  const tmux = (...words: string[]) => {
    const run = spawnSync("tmux", ["-u", "-L", "stand-in", "-f", "/dev/null", ...words], {
      env: sandbox.env,
      encoding: "utf8",
    });
    return run.stdout;
  };
  // Only the fixed words are split at spaces. The folder and the program's arguments are passed
  // separately, so that a space inside them doesn't break them up. `-d` is needed because the test
  // itself has no terminal to attach.
  tmux(...`new-session -d -s main -x ${columns} -y ${rows} -c`.split(" "), folder, ...program);
  const screen = () => tmux("capture-pane", "-p", "-t", "main");
  return {
    folder,
    tmux,
    screen,
    // Takes tmux key names, such as "Enter" or "C-c". Words that are no key name are sent as plain
    // characters.
    press: (...keys: string[]) => tmux("send-keys", "-t", "main", ...keys),
    // `-l` switches off the lookup of key names, so a prompt that reads "Enter" would arrive as
    // five letters.
    type: (text: string) => tmux("send-keys", "-l", "-t", "main", text),
    // Wraps the text in the markers of a bracketed paste. The agent can thus tell line breaks
    // inside the text from the Enter key, which has to be pressed separately to send the prompt.
    paste: (text: string) => tmux("send-keys", "-l", "-t", "main", `\x1b[200~${text}\x1b[201~`),
    async shows(text: string | RegExp) {
      // Reads the screen again every 30 ms, for up to 30 seconds. A string only has to occur
      // somewhere. The capture covers just the visible part of the terminal, so text that has
      // scrolled away isn't found, and text left from an earlier step matches at once.
      await expect.poll(screen, { timeout: 30_000, interval: 30 }).toMatch(text);
    },
  };
}

function workFolder(sandbox: Sandbox): string {
  const folder = join(sandbox.root, "work");
  // `recursive` also makes this succeed if the folder exists, as happens when one test starts
  // several agents. They then share a folder, which lets one find the conversations of another.
  mkdirSync(folder, { recursive: true });
  return folder;
}

function runAgent(sandbox: Sandbox, args: string[], input = "") {
  // Blocks until the agent ends. The input is written to its standard input, which is then closed.
  return spawnSync("claude", args, { cwd: workFolder(sandbox), env: sandbox.env, input, encoding: "utf8" });
}

/** Returns the text in the input box, without the lines around it and the arrow. */
function boxText(screen: string): string | undefined {
  // Gives undefined if no box is on the screen, but "" for an empty box, and tests rely on the
  // difference. The `s` flag lets the text span several rows, and runs of white space become one
  // space: "❯ half a" above "  sentence" gives "half a sentence".
  return /─{3,}\n❯(.*?)\n─{3,}/s.exec(screen)?.[1]?.replace(/\s+/g, " ").trim();
}

describe("the agent in a terminal", () => {
  it("takes a pasted prompt, follows its orders and writes the conversation", async () => {
    const sandbox = openSandbox();
    const agent = openAgent(sandbox, ["--session-id", SESSION]);
    // The `commit:` order below needs a repository. Creating it after the start is early enough,
    // since no orders have been sent yet.
    spawnSync("git", ["init", "-q"], { cwd: agent.folder, env: sandbox.env });
    await agent.shows("? for shortcuts");
    // `\\n` reaches the agent as a backslash and an n, and becomes a line break in the written
    // file. The three real line breaks separate the four orders, hence "+3 lines" in the
    // placeholder.
    agent.paste("write: docs/a.txt first\\nsecond\ncommit: Add it\nuntil: go\nreply: All done");
    await agent.shows(/❯ \[Pasted text #1 \+3 lines\]/);
    agent.press("Enter");
    await agent.shows("esc to interrupt");
    expect(boxText(agent.screen())).toBe("");
    // Until this mark exists, `until: go` holds the turn open, so the checks of the working state
    // above can't come too late.
    releaseAgent(sandbox.agentDir, "go");
    await agent.shows("● All done");
    await agentEvent(sandbox.agentDir, "turn-end");
    // Polled, because the screen may change slightly later than the log.
    await expect.poll(agent.screen).not.toContain("esc to interrupt");

    const files = spawnSync("git", ["show", "--name-only", "--format=%s"], {
      cwd: agent.folder,
      env: sandbox.env,
    });
    expect(files.stdout.toString()).toBe("Add it\n\ndocs/a.txt\n");
    expect(readFileSync(join(agent.folder, "docs/a.txt"), "utf8")).toBe("first\nsecond\n");
    const projects = join(sandbox.claudeConfigDir, "projects");
    // The agent names this folder after the real path, with a hyphen for every character other
    // than a letter or digit: "/tmp/x/work" becomes "-tmp-x-work". Replacing only slashes and dots
    // gives the same name as long as the path has no symbolic links and no other special
    // characters except hyphens.
    expect(readdirSync(projects)).toEqual([agent.folder.replace(/[/.]/g, "-")]);
    expect(
      readFileSync(join(projects, readdirSync(projects)[0] ?? "", `${SESSION}.jsonl`), "utf8"),
    ).toContain("All done");
  });

  it("loses keys typed before its input box appears, and queues prompts while it works", async () => {
    const sandbox = openSandbox();
    steerAgent(sandbox.agentDir, { startDelayMs: 600 });
    const agent = openAgent(sandbox);
    await agentEvent(sandbox.agentDir, "start");
    // The keys arrive about 200 ms into the delay of 600 ms, when the agent runs but has no input
    // box yet.
    await sleep(200);
    agent.type("too early");
    await agent.shows("? for shortcuts");
    expect(boxText(agent.screen())).toBe("");
    agent.type("until: go");
    agent.press("Enter");
    await agent.shows("esc to interrupt");
    agent.type("reply: from the queue");
    agent.press("Enter");
    await agent.shows(" > reply: from the queue");
    // The queued prompt is visible but must not have begun a turn of its own while the first is
    // still held.
    expect(agentLog(sandbox.agentDir).filter((entry) => entry.event === "turn")).toHaveLength(1);
    releaseAgent(sandbox.agentDir, "go");
    await agent.shows("● from the queue");
    // The log of raw bytes also has the lost keys, which proves that they reached the agent and
    // were dropped there. Enter arrives as `\r`.
    expect(bytesReceived(sandbox.agentDir).toString()).toMatch(/^too early.*until: go\r/s);
  });

  // Each row holds a title, the order, the keys and the label that the log must report. In the
  // choice dialog, "2" does nothing and "Up" wraps from Red to the last option, Blue. Had "2"
  // moved to Blue, "Up" would lead back to Red and the row would fail. A dismissed question logs
  // null as its label.
  it.each([
    ["a numbered menu by its digit", "ask: Which? | Red | Blue", ["2"], "Blue"],
    [
      "a numbered menu by arrow keys",
      "ask: Which? | Red :: warm | Blue | Green",
      ["Down", "Down", "Enter"],
      "Green",
    ],
    [
      "a choice dialog, where digits mean nothing",
      "choose: Which? | Red | Blue",
      ["2", "Up", "Enter"],
      "Blue",
    ],
    ["an answer in own words", "ask: Which? | Red | Type something.", ["2", "x", "y", "Enter"], "xy"],
    ["a question that is dismissed", "ask: Which? | Red | Blue", ["Escape"], null],
  ])("accepts %s", async (_, order, keys, label) => {
    const sandbox = openSandbox();
    const agent = openAgent(sandbox);
    await agent.shows("? for shortcuts");
    agent.type(order);
    agent.press("Enter");
    // The number is optional in the pattern, so that it fits both the numbered menu and the choice
    // dialog.
    await agent.shows(/❯ (1\. )?Red(.|\n)*Esc to cancel/);
    expect(agent.screen()).not.toContain("esc to interrupt");
    for (const key of keys) {
      agent.press(key);
      // Keeps the keys apart, so that each can be handled before the next one arrives.
      await sleep(30);
    }
    expect(await agentEvent(sandbox.agentDir, "answer")).toMatchObject({ label });
    await agent.shows("? for shortcuts");
  });

  it("can first ask the user to trust the folder and to accept the bypass of permissions", async () => {
    const sandbox = openSandbox();
    steerAgent(sandbox.agentDir, { showTrustDialog: true, showBypassDialog: true });
    const agent = openAgent(sandbox, ["--dangerously-skip-permissions"]);
    await agent.shows(/❯ 1\. Yes, I trust this folder\n +2\. No, exit\n/);
    // Enter takes the marked option, which is "Yes" here. The next dialog marks "No, exit" first,
    // so it has to be answered with "2".
    agent.press("Enter");
    await agent.shows(/❯ 1\. No, exit\n +2\. Yes, I accept\n/);
    expect(boxText(agent.screen())).toBeUndefined();
    agent.press("2");
    await agent.shows("bypass permissions on");
    expect(boxText(agent.screen())).toBe("");
  });

  it("asks the user to sign in before anything else", async () => {
    const sandbox = openSandbox();
    steerAgent(sandbox.agentDir, { signedIn: false });
    expect(runAgent(sandbox, ["auth", "status", "--json"])).toMatchObject({ status: 1 });
    const agent = openAgent(sandbox);
    await agent.shows("Select login method");
    agent.press("1");
    await agent.shows("? for shortcuts");
    // This is a new process, so the sign-in must have been stored outside the agent that is still
    // open.
    expect(JSON.parse(runAgent(sandbox, ["auth", "status", "--json"]).stdout)).toMatchObject({
      loggedIn: true,
    });
  });

  it("continues by itself when its background work has ended", async () => {
    const sandbox = openSandbox();
    const folder = workFolder(sandbox);
    // `cat` returns the hook's input as its output. The agent logs that output, which lets the
    // test read what the hook was given.
    const stop = [{ hooks: [{ type: "command", command: "cat" }] }];
    mkdirSync(join(folder, ".claude"));
    writeFileSync(
      join(folder, ".claude/settings.json"),
      JSON.stringify({ hooks: { Stop: stop, SubagentStop: stop } }),
    );
    const agent = openAgent(sandbox, ["background: subagent 400 Build"], { folder });
    // The second "Done." belongs to the turn that the agent begins without a prompt, once the
    // subagent has ended.
    await agent.shows(/● Done\.(.|\n)*● Done\./);
    await expect
      .poll(() => agentLog(sandbox.agentDir).filter((entry) => entry.event === "hook"))
      .toHaveLength(3);
    const hooks = agentLog(sandbox.agentDir).filter((entry) => entry.event === "hook");
    const tasks = hooks.map((entry) => [
      entry.name,
      JSON.parse(String(entry.stdout)).background_tasks.length,
    ]);
    // The first Stop comes while the subagent still runs, so it lists one task. By the time of
    // SubagentStop the list is already empty.
    expect(tasks).toEqual([
      ["Stop", 1],
      ["SubagentStop", 0],
      ["Stop", 0],
    ]);
  });

  it("runs the hooks of its settings with the input that they expect", async () => {
    const sandbox = openSandbox();
    const folder = workFolder(sandbox);
    // The hooks append to one file, and `echo` ends each input with a line break. The file thus
    // has one JSON object per line, in the order in which the hooks ran.
    const hook = { type: "command", command: `cat >> ${sandbox.root}/hooks; echo >> ${sandbox.root}/hooks` };
    const events = ["UserPromptSubmit", "PreToolUse", "PostToolUse", "SubagentStop", "Notification", "Stop"];
    // For Notification, the matcher is compared with the kind of notification, so it names the one
    // for permissions.
    const groups = events.map((event) => [
      event,
      [{ hooks: [hook], matcher: event === "Notification" ? "permission_prompt" : "*" }],
    ]);
    mkdirSync(join(folder, ".claude"));
    writeFileSync(
      join(folder, ".claude/settings.local.json"),
      JSON.stringify({ hooks: Object.fromEntries(groups) }),
    );
    const agent = openAgent(sandbox, ["--session-id", SESSION], { folder });
    await agent.shows("? for shortcuts");
    agent.paste("background: shell 0 npm run dev\nsubagent: 10 Look around\npermit: echo hi");
    agent.press("Enter");
    await agent.shows("Do you want to proceed?");
    agent.press("1");
    // The file is read once, without polling, so this relies on the Stop hook being finished when
    // the turn's end is logged.
    await agentEvent(sandbox.agentDir, "turn-end");
    const payloads = readFileSync(join(sandbox.root, "hooks"), "utf8").trim().split("\n");
    const seen = payloads.map((line): Record<string, unknown> => JSON.parse(line));
    // SubagentStop falls between the two tool events of the subagent, and Notification between
    // those of the permitted command. The background shell adds no tool events of its own.
    expect(seen.map((payload) => payload.hook_event_name)).toEqual([
      "UserPromptSubmit",
      "PreToolUse",
      "SubagentStop",
      "PostToolUse",
      "PreToolUse",
      "Notification",
      "PostToolUse",
      "Stop",
    ]);
    expect(seen[0]).toMatchObject({
      session_id: SESSION,
      cwd: folder,
      prompt: expect.stringContaining("permit: echo hi"),
    });
    expect(seen[4]).toMatchObject({ tool_name: "Bash", tool_input: { command: "echo hi" } });
    const task = { type: "shell", status: "running", description: "npm run dev" };
    // The list must have exactly one task, because `toMatchObject` also compares the length of
    // arrays. The shell is still running when the turn stops.
    expect(seen[7]).toMatchObject({ background_tasks: [task] });
  });

  it("stops a turn on Escape without running its Stop hook, and ends on the second Ctrl-C", async () => {
    const sandbox = openSandbox();
    const agent = openAgent(sandbox);
    await agent.shows("? for shortcuts");
    // Keeps the turn open, so that Escape has something to interrupt.
    agent.type("wait: 60000");
    agent.press("Enter");
    await agent.shows("esc to interrupt");
    agent.press("Escape");
    await agent.shows("Interrupted");
    agent.press("C-c");
    // The second Ctrl-C must wait for this hint, because the first one only arms the exit.
    await agent.shows("Press Ctrl-C again to exit");
    agent.press("C-c");
    expect(await agentEvent(sandbox.agentDir, "exit")).toMatchObject({ code: 0 });
  });

  // A shell reports a death by signal as 128 plus the signal's number, so SIGKILL, number 9, gives
  // 137.
  it.each([
    ["exit: 3", 3],
    ["exit: SIGKILL", 137],
  ])("ends as ordered by %s", async (order, code) => {
    const sandbox = openSandbox();
    // The shell outlives the agent to print its exit code. `read` then keeps the shell waiting,
    // because tmux would close the terminal along with the text as soon as the shell ended.
    const agent = openAgent(sandbox, [], {
      program: ["sh", "-c", 'claude; echo "ended with $?"; read -r _'],
    });
    await agent.shows("? for shortcuts");
    agent.type(order);
    agent.press("Enter");
    await agent.shows(`ended with ${code}`);
  });

  it("suspends itself on Ctrl-Z, and still has its text when it continues", async () => {
    const sandbox = openSandbox();
    const agent = openAgent(sandbox);
    await agent.shows("? for shortcuts");
    agent.type("half a");
    agent.press("C-z");
    // tmux immediately continues a child that was stopped.
    await agentEvent(sandbox.agentDir, "continue");
    agent.type(" sentence");
    await agent.shows("❯ half a sentence");
  });

  it("continues after its terminal has closed, if told to ignore hang-ups", async () => {
    const sandbox = openSandbox();
    steerAgent(sandbox.agentDir, { ignoreHangUp: true });
    const agent = openAgent(sandbox);
    const { pid } = await agentEvent(sandbox.agentDir, "ready");
    agent.tmux("kill-server");
    await agentEvent(sandbox.agentDir, "signal");
    // Gives the agent time to end, in case it did not ignore the hang-up.
    await sleep(300);
    // Signal 0 is not delivered. It only checks that the process exists, and throws if it doesn't.
    expect(() => process.kill(pid, 0)).not.toThrow();
    // Without its terminal, the agent would otherwise outlive the test. The code 143 is 128 plus
    // 15, the number of SIGTERM.
    process.kill(pid, "SIGTERM");
    expect(await agentEvent(sandbox.agentDir, "exit")).toMatchObject({ code: 143 });
  });

  it("keeps one frame below its output, even after the terminal was resized", async () => {
    const sandbox = openSandbox();
    const agent = openAgent(sandbox, [], { columns: 70, rows: 20 });
    await agent.shows("? for shortcuts");
    agent.type("print: 60 at 50 row");
    agent.press("Enter");
    await agent.shows(/row \d/);
    // Resizes as soon as the first rows are visible, while the agent may still be printing.
    agent.tmux("resize-window", "-t", "main", "-x", "50", "-y", "14");
    await agent.shows("● Done.");
    await expect.poll(agent.screen).not.toContain("esc to interrupt");
    for (const [columns, rows] of [
      [34, 12],
      [100, 25],
    ]) {
      agent.tmux("resize-window", "-t", "main", "-x", `${columns}`, "-y", `${rows}`);
      // The log keeps earlier resizes too, so the event is picked by its width. Measuring before
      // it could catch the frame of the old size.
      await agentEvent(sandbox.agentDir, "resize", (entry) => entry.columns === columns);
      // Collects the rows that consist of `─` alone. Just the two lines around the input box may
      // remain, each as wide as the terminal: [34, 34], then [100, 100]. Remains of an older frame
      // would add entries or differ in length.
      await expect
        .poll(() =>
          agent
            .screen()
            .match(/^─+$/gm)
            ?.map((rule) => rule.length),
        )
        .toEqual([columns, columns]);
      // The last rows of output must still be whole and adjacent, so redrawing the frame has not
      // overwritten them.
      expect(agent.screen()).toMatch(/row 59\nrow 60\n/);
    }
  });
});

describe("conversations", () => {
  it("resumes known conversations, and refuses a used id and an unknown one", async () => {
    const sandbox = openSandbox();
    expect(runAgent(sandbox, ["--continue", "-p"], "x")).toMatchObject({
      status: 1,
      stderr: "No conversation found to continue\n",
    });
    expect(runAgent(sandbox, ["-p", "--session-id", SESSION], "reply: The first answer").stdout).toBe(
      "The first answer\n",
    );
    expect(runAgent(sandbox, ["-p", "--session-id", SESSION], "x").stderr).toContain("already in use");
    // Asks for 22222222-2222-4222-8222-222222222222, which is well formed but was never used.
    expect(runAgent(sandbox, ["-p", "--resume", SESSION.replaceAll("1", "2")], "x").stderr).toContain(
      "No conversation found",
    );
    // Finds the conversation because both helpers use the same folder by default, and the agent
    // only searches the folder where it was started.
    const agent = openAgent(sandbox, ["--resume", SESSION]);
    await agent.shows("● The first answer");
    expect(await agentEvent(sandbox.agentDir, "ready")).toMatchObject({ sessionId: SESSION });
  });
});

it("writes typed commands into the conversation, and starts a new one on /clear", async () => {
  const sandbox = openSandbox();
  const folder = workFolder(sandbox);
  const hooks = { UserPromptSubmit: [{ hooks: [{ type: "command", command: "cat" }] }] };
  mkdirSync(join(folder, ".claude"));
  writeFileSync(join(folder, ".claude/settings.json"), JSON.stringify({ hooks }));
  const agent = openAgent(sandbox, ["--session-id", SESSION], { folder });
  await agent.shows("? for shortcuts");
  for (const text of ["/rename New name", "/model opus", "/clear", "Go on"]) {
    agent.type(text);
    agent.press("Enter");
    // Waits for each text before typing the next. The search covers the whole log, so the texts
    // must differ from each other.
    await agentEvent(sandbox.agentDir, "prompt", (entry) => entry.text === text);
  }
  // This entry carries the id of the new conversation, which the test can't know in advance.
  const cleared = await agentEvent(sandbox.agentDir, "command-typed", ({ name }) => name === "clear");
  await agentEvent(sandbox.agentDir, "turn-end");
  const linesOf = (id: unknown) => {
    const file = join(sandbox.claudeConfigDir, "projects", folder.replace(/[/.]/g, "-"), `${id}.jsonl`);
    return readFileSync(file, "utf8").trim().split("\n");
  };
  const textsOf = (id: unknown) => linesOf(id).map((line) => JSON.parse(line).message?.content);
  const command = (name: string, words: string) =>
    `<command-name>/${name}</command-name>\n<command-args>${words}</command-args>`;
  // `/clear` is missing here because it is the first entry of the new conversation, followed by
  // "Go on".
  expect(textsOf(SESSION)).toEqual([command("rename", "New name"), command("model", "opus")]);
  expect(textsOf(cleared.sessionId).slice(0, 2)).toEqual([command("clear", ""), "Go on"]);
  // Returns the earliest hook entry. As it already belongs to the new conversation, `/rename` and
  // `/model` have not run the hook.
  const hook = await agentEvent(sandbox.agentDir, "hook");
  expect(JSON.parse(String(hook.stdout)).session_id).toBe(cleared.sessionId);
});

describe("print mode", () => {
  it("chooses its answer by a word in the prompt, and can also fail", () => {
    const sandbox = openSandbox();
    steerAgent(sandbox.agentDir, {
      printAnswers: [
        { match: "estimate", answer: { hours: 2 }, delayMs: 200 },
        { match: "broken", fail: "Overloaded", stderr: "try later" },
      ],
    });
    const json = ["--print", "--output-format", "json", "--tools", ""];
    const began = Date.now();
    // "Estimate" fits the match "estimate", as case is ignored. The answer is an object, so
    // `result` holds it as JSON text.
    const answer = runAgent(sandbox, json, "Please Estimate this");
    expect(Date.now() - began).toBeGreaterThan(200);
    expect(JSON.parse(answer.stdout)).toMatchObject({ is_error: false, result: '{"hours":2}' });
    // A failure still prints its JSON to the standard output, while the exit code and the error
    // output report it as well.
    const failure = runAgent(sandbox, json, "a broken one");
    expect(failure).toMatchObject({ status: 1, stderr: "try later\n" });
    expect(JSON.parse(failure.stdout)).toMatchObject({ is_error: true, result: "Overloaded" });
    // Fits neither of the two answers, so the default reply is printed.
    expect(runAgent(sandbox, ["-p"], "anything else").stdout).toBe("Done.\n");
  });

  it("can end without reading its input", () => {
    const sandbox = openSandbox();
    steerAgent(sandbox.agentDir, { leaveInputUnread: true, printAnswers: [{ answer: "no need" }] });
    // Far more than a pipe can hold, so the agent has to end while most of the input is still
    // unwritten.
    const run = runAgent(sandbox, ["-p"], "x".repeat(4_000_000));
    expect(run).toMatchObject({ status: 0, stdout: "no need\n" });
  });
});

describe("the command line", () => {
  // Each row has the arguments and the word that the error must name: an unknown flag, a value
  // outside the allowed choices, an unsupported command and a flag without its value. "mcp serve"
  // has no flags, so `parseCommandLine` alone would accept it.
  it.each([
    [["--unheard-of"], "--unheard-of"],
    [["-p", "--effort", "huge"], "huge"],
    [["mcp", "serve"], "mcp serve"],
    [["--model"], "--model"],
  ])("refuses %j", (args, named) => {
    const run = runAgent(openSandbox(), args);
    expect(run.status).toBe(2);
    expect(run.stderr).toContain(named);
  });

  it("registers MCP servers and lists them", () => {
    const sandbox = openSandbox();
    expect(runAgent(sandbox, ["mcp", "get", "docs"]).status).toBe(1);
    // The words after `--` form the server's own command, so `-y` goes to npx. Each run is a new
    // process, so the later ones only know the server if it was stored.
    expect(
      runAgent(sandbox, ["mcp", "add", "--scope", "user", "docs", "--", "npx", "-y", "docs-mcp"]).status,
    ).toBe(0);
    expect(runAgent(sandbox, ["mcp", "list"]).stdout).toMatch(/^docs: npx -y docs-mcp - /m);
    expect(runAgent(sandbox, ["mcp", "get", "docs"]).stdout).toMatch(/^ +Command: npx$/m);
  });
});
