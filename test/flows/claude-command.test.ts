/*
 * Drives the plenara claude command from terminals the way a user does: it types, presses keys,
 * and waits until the expected text is on the screen. Behind the screen, the agent's log shows
 * starts and prompts, the board shows the cards, and owner.json shows which server runs. openDesk
 * comes first in each test, because the terminal opens in its sandbox and the command works on the
 * project it registers. The first group covers attaching, detaching and reattaching, the second
 * covers refusals, which must end with exit code 1 and a sentence that explains them.
 */
import { statSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import {
  agentEvent,
  agentLog,
  git,
  isAlive,
  makeRepo,
  openPerson,
  type Person,
  runProgram,
  type Sandbox,
} from "../bench/index.js";
import { endServer, openDesk, serverPid } from "./claude-command.fixture.js";

/**
 * Counts how often an agent was started in a terminal. A length that stays at 1 over several
 * commands proves that they joined the running agent instead of starting another.
 */
const startsIn = (sandbox: Sandbox) => agentLog(sandbox.agentDir).filter(({ terminal }) => terminal === true);
/**
 * Keeps only the last line of each prompt, so text that comes before the user's own words doesn't
 * matter to the comparison.
 */
const promptsIn = (sandbox: Sandbox) =>
  agentLog(sandbox.agentDir)
    .filter(({ event }) => event === "prompt")
    .map(({ text }) => String(text).split("\n").at(-1));

/**
 * Includes the exit code that the shell echoes after the command. Seeing it means that the shell
 * has the terminal back and can take the next command.
 */
const detached = "Detached. The session keeps running. Reattach with the same command.\ncode 0";

/** Enters the command, and prints its exit code at the end. */
const claude = (person: Person, words: string) =>
  person.enter(`clear; plenara claude ${words}; echo "code $?"`);

describe("plenara claude", () => {
  it("attaches to a new card's agent, and later to the same agent again", async () => {
    const { sandbox, repo, cards } = await openDesk();
    const { agentDir } = sandbox;
    const person = await openPerson(sandbox, { cwd: repo });
    await claude(person, 'name="Fix tax" prompt="until: go"');
    // The s flag lets the dot cross line breaks and the m flag lets ^ match at each line start, so
    // an input line with ❯ must follow somewhere below the prompt.
    await person.sees(/until: go$.*^❯/ms);

    await person.resize(80, 24);
    // The size is read from the agent's own log, which proves that the resize passed through tmux
    // to the agent.
    await agentEvent(agentDir, "resize", ({ columns, rows }) => columns === 80 && rows === 24);
    await person.press("C-c");
    // Ctrl-c must interrupt the agent's turn without ending the attachment. The detach keys on the
    // next line still need a session to act on.
    await agentEvent(agentDir, "turn-end", ({ interrupted }) => interrupted === true);
    await person.press("C-b", "d");
    await person.sees(detached);

    await claude(person, 'name="Fix tax" prompt="reply: Read them all."');
    await person.sees("● Read them all.");
    await person.press("C-b", "d");
    await person.sees(detached);
    expect(promptsIn(sandbox)).toEqual(["until: go", "reply: Read them all."]);
    // The second prompt was delivered to the agent that already ran: two prompts, but one start.
    expect(startsIn(sandbox)).toHaveLength(1);
    // An array in toMatchObject must also have the same length, so this proves that the repeated
    // name didn't make a second card.
    expect(await cards()).toMatchObject([{ title: "Fix tax", isolation: "direct", baseRef: "main" }]);

    await claude(person, 'name="Fix tax"');
    // The command clears the screen before it attaches, so this earlier reply has to come from the
    // session itself.
    await person.sees("● Read them all.");
    await person.enter("/exit");
    // Waits for any exit code, so a wrong one fails in the next line with the screen's text
    // instead of running into the timeout.
    const end = await person.sees(/code \d/);
    expect(end).toMatch(/Session ended\. Card \w+ is in Review\.\ncode 0/);

    // The agent continues the same conversation.
    await claude(person, 'name="Fix tax" prompt="reply: Here again."');
    await person.sees("● Here again.");
    // The last start is the one after /exit. This time the agent had ended, so a new process has
    // to resume the old conversation.
    expect(startsIn(sandbox).at(-1)?.args).toContain("--resume");
    expect(await cards()).toHaveLength(1);
  });

  it("keeps the terminal attached if the server dies, and finds the agent again afterwards", async () => {
    const { sandbox, repo } = await openDesk();
    // The user's own tmux settings must hold in the session. From here on Ctrl-a is the prefix,
    // and the hint checked at the end has to name it.
    writeFileSync(join(sandbox.home, ".tmux.conf"), "set-option -g prefix C-a\n");
    // LC_ALL overrides LANG, and the C locale doesn't declare UTF-8. The ● and ❯ signs must come
    // through all the same.
    const person = await openPerson(sandbox, { cwd: repo, env: { LANG: undefined, LC_ALL: "C" } });
    await claude(person, 'name="Fix tax" prompt="reply: First."');
    await person.sees("● First.");
    const first = serverPid(sandbox);
    // The mask removes the file type bits from the mode. What is left, 0o600, lets only the owner
    // read and write the log.
    expect(statSync(join(sandbox.dataDir, "logs/server.log")).mode & 0o777).toBe(0o600);
    // Returns only when the process is gone, so the following input and resize are handled without
    // a server.
    await endServer(sandbox);

    await person.enter("reply: Still here.");
    await person.sees("● Still here.");
    await person.resize(90, 25);
    await agentEvent(sandbox.agentDir, "resize", ({ columns }) => columns === 90);
    const screen = await person.screen();
    expect(screen).toContain("❯");
    // The i flag also catches "error" and "Plenara", so no message about the lost server may
    // disturb the agent's screen.
    expect(screen).not.toMatch(/ECONN|Error|plenara/i);
    await person.press("C-a", "d");
    await person.sees(detached);

    await claude(person, 'name="Fix tax" prompt="reply: Back."');
    await person.sees("● Back.");
    const second = serverPid(sandbox);
    // A different process id means that the command started a new server, while the single start
    // below means that the agent outlived the old one.
    expect(second).not.toBe(first);
    expect(startsIn(sandbox)).toHaveLength(1);

    // Closing the user's terminal ends neither the server nor the agent.
    await person.leave();
    const other = await openPerson(sandbox, { cwd: repo });
    await claude(other, 'name="Fix tax"');
    await other.sees("● Back.");
    await other.press("C-a", "d");
    expect(await other.sees(detached)).toContain("Ctrl-a d detaches.");
    expect(serverPid(sandbox)).toBe(second);
    expect(isAlive(second ?? 0)).toBe(true);
  });

  it("asks before running the folder's own programs", async () => {
    const { sandbox, repo, cards } = await openDesk();
    // Git runs an alias that begins with an exclamation mark as a shell command. That gives the
    // folder a program of its own, which brings up the question.
    await git(repo, "config", "alias.go", "!make");
    const person = await openPerson(sandbox, { cwd: repo });
    const question = "Allow this folder? [y/N]";
    // Three ways to say no. A typed n needs Enter, while Ctrl-c and Ctrl-d must work at once.
    for (const answer of ["n", "C-c", "C-d"]) {
      await claude(person, 'name="Fix tax" prompt="reply: Fixed."');
      await person.sees(question);
      await person.press(answer, ...(answer === "n" ? ["Enter"] : []));
      const end = await person.sees(/code \d/);
      expect(end).toMatch(/Not started\. Card \w+ stays where it is\.\ncode 1/);
    }
    expect(startsIn(sandbox)).toEqual([]);
    // Three refused runs with the same name leave one card, still in the backlog.
    expect(await cards()).toMatchObject([{ columnId: "backlog" }]);

    await claude(person, 'name="Fix tax" prompt="reply: Fixed."');
    await person.sees(question);
    await person.enter("y");
    // From now on, only the agent gets the keys.
    await person.sees("● Fixed.");
    await person.enter("reply: And more.");
    await person.sees("● And more.");
  });

  it("works in the repository where the user runs it", async () => {
    const { sandbox, stores } = await openDesk();
    const folder = join(sandbox.home, "shop");
    // The project's folder isn't a repository itself but holds two. The command runs inside api,
    // so the card must work in that one alone.
    for (const name of ["api", "app"]) await makeRepo({ sandbox, at: join(folder, name) });
    await stores.registry.add(folder, "Shop");
    // The wide terminal leaves room for the long sentences with paths that are matched below as
    // single lines.
    const person = await openPerson(sandbox, { cwd: join(folder, "api"), columns: 200 });
    await claude(person, 'name="Fix tax" prompt="reply: Fixed."');
    await person.sees("● Fixed.");
    await person.press("C-b", "d");
    const [card] = await (await stores.getBoardManager("shop")).getCards();
    const worktrees = `${sandbox.worktreeDir}/${card?.id}`;
    expect(await person.sees(detached)).toContain(
      `Card ${card?.id} works in worktrees of api at ${worktrees}. Complete it on the board to merge them back.\n`,
    );
    expect(startsIn(sandbox)).toMatchObject([{ cwd: worktrees }]);
    // The card exists and already works in api, so asking for app is refused instead of changing
    // the card.
    await claude(person, 'name="Fix tax" repos=app');
    await person.sees(
      `Card ${card?.id} "Fix tax" works in api. Change its repositories on the board, or use another name.\ncode 1`,
    );
  });

  it("starts only one server for two commands at once", async () => {
    const { sandbox, repo, cards } = await openDesk();
    const people = [await openPerson(sandbox, { cwd: repo }), await openPerson(sandbox, { cwd: repo })];
    // Both terminals share one data directory and one port, and no server runs yet, so the two
    // commands compete to start it. The names differ, so each command needs its own card.
    await Promise.all(
      people.map((person, at) => claude(person, `name="Card ${at}" prompt="reply: Done ${at}."`)),
    );
    await Promise.all(people.map((person, at) => person.sees(`● Done ${at}.`, 40_000)));
    expect(await cards()).toHaveLength(2);
  });
});

describe("plenara claude fails with an explanation", () => {
  it("without a terminal, with an unknown argument or outside of the project's folder", async () => {
    const { sandbox, repo, stores } = await openDesk();
    const words = ["claude", "name=Fix"];
    // runProgram gives the command no terminal to attach to, so it must explain itself and end.
    expect(await runProgram(sandbox, words, { cwd: repo })).toMatchObject({
      code: 1,
      stdout: "plenara claude needs an interactive terminal: it attaches the session to this one.\n",
      stderr: "",
    });
    const person = await openPerson(sandbox, { cwd: repo, columns: 200 });
    await claude(person, "nam=Fix");
    await person.sees('Unknown argument "nam". Use project=, name=, prompt= or repos=.\ncode 1');

    // Another clone of the project's repository.
    await git(repo, "remote", "add", "origin", "https://example.test/site.git");
    await git(sandbox.home, "clone", "--quiet", repo, "clone");
    // A fresh clone has the local path as its origin. With the same address as the project, it is
    // recognized as the project's repository, yet the command must insist on the registered
    // folder.
    await git(`${sandbox.home}/clone`, "remote", "set-url", "origin", "https://example.test/site.git");
    await person.enter(`cd ${sandbox.home}/clone`);
    await claude(person, "name=Fix");
    await person.sees(`Run this in ${repo}, the folder registered for site.\ncode 1`);
    await person.enter(`cd ${sandbox.home}`);
    await claude(person, "name=Fix");
    await person.sees(`${sandbox.home} is not inside a git repository.\ncode 1`);
    // Each of these mistakes is found before a server is started, and none registers another
    // project.
    expect(serverPid(sandbox)).toBeNull();
    expect(await stores.registry.list()).toHaveLength(1);
  });

  it("if its server can't start", async () => {
    const { sandbox, repo, port } = await openDesk();
    const stranger = createServer((_, response) => response.end("Hello"));
    // A foreign server answers on the configured port. Waiting for listen makes sure that the port
    // is taken before the command tries it.
    await new Promise<void>((resolve) => stranger.listen(port, "127.0.0.1", resolve));
    sandbox.onClose(() => stranger.close());
    const person = await openPerson(sandbox, { cwd: repo, columns: 200 });
    await claude(person, "name=Fix");
    const end = await person.sees(/code \d/, 40_000);
    expect(end).toMatch(
      /The Plenara server did not become ready\. Log: \S+server\.log\n.*\b\d+\b.*\ncode 1/s,
    );
  });

  it("if tmux can't use the terminal", async () => {
    const { sandbox, repo } = await openDesk();
    const person = await openPerson(sandbox, { cwd: repo, columns: 200 });
    // The exported value reaches the command through the shell. tmux finds no description of such
    // a terminal and refuses to attach.
    await person.enter("export TERM=nonsense");
    await claude(person, "name=Fix");
    const end = await person.sees(/code \d/);
    // The detach hint is printed before tmux is tried, so it stands above tmux's own complaint.
    expect(end).toMatch(/Ctrl-b d detaches\.\n.*terminal: nonsense\ncode 1/);
  });
});
