import { readFile, rename, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { expectPageError, git, releaseAgent, startServer } from "../bench/index.js";
import { cardOf, columnOf, openBoard, titlesIn } from "./board-page.js";
import { openSite, waitForColumn } from "./session-server.js";

// Waits longer than usual, because each test starts a server, agents and a browser.
const soon = <T>(read: () => T) => expect.poll(read, { timeout: 30_000 });

describe("a card", () => {
  it("is created, started and completed by keyboard alone, and a second window follows", async () => {
    const site = await openSite();
    await site.addCard({ title: "Choose", prompt: "ask: Which colour? | Red | Blue" });
    const server = await startServer(site.sandbox);
    const page = await openBoard(server.url);
    const second = await openBoard(server.url, "Site", page);
    const columns = ["Backlog", "In Progress", "Review", "Done", "Trash"];
    for (const name of columns) expect(await columnOf(page, name).isVisible()).toBe(true);

    await page.keyboard.press("c");
    await page.getByRole("dialog", { name: "New Task" }).waitFor();
    await page.keyboard.type("Add a file");
    await page.keyboard.press("Tab");
    await page.keyboard.insertText("write: a.txt hello\nuntil: go\ncommit: Add a\nreply: Added.");
    await page.keyboard.press("Control+Enter");
    await cardOf(page, "Add a file").filter({ hasText: "Running" }).waitFor();
    await cardOf(page, "Choose").focus();
    for (const key of ["Shift+F10", "Enter"]) await page.keyboard.press(key);
    await cardOf(page, "Choose").filter({ hasText: "Needs input" }).waitFor();
    await soon(() => titlesIn(page, "In Progress")).toHaveLength(2);

    releaseAgent(site.sandbox.agentDir, "go");
    await columnOf(page, "Review").getByRole("button", { name: "Complete" }).waitFor();
    await cardOf(page, "Add a file").focus();
    for (const key of ["Tab", "Enter"]) await page.keyboard.press(key);
    await page.getByText("Pushed 'main' to origin.").waitFor();
    await soon(() => titlesIn(page, "Done")).toEqual(["Add a file"]);
    expect(await git(site.repo, "show", "main:a.txt")).toBe("hello");

    const all = async () => Promise.all(columns.map((name) => titlesIn(second, name)));
    await soon(all).toEqual([[], ["Choose"], [], ["Add a file"], []]);
  });

  it("can start over from its branch if the disk with its worktree isn't connected", async () => {
    const site = await openSite();
    const { worktreeDir } = site.sandbox;
    const id = await site.addCard({ title: "Say two", prompt: "append: a.txt two\ncommit: Say two" });
    const server = await startServer(site.sandbox);
    const page = await openBoard(server.url);
    await cardOf(page, "Say two").click({ button: "right" });
    await page.getByRole("menuitem", { name: "Start Task" }).click();
    await waitForColumn(site, id, "review");
    await rename(worktreeDir, `${worktreeDir}.disk`);
    const complete = columnOf(page, "Review").getByRole("button", { name: "Complete" });
    await complete.click();
    const question = page.getByRole("dialog", { name: "The worktrees are not connected" });
    await question.waitFor();
    await question.getByRole("button", { name: "Start over from the branches" }).click();
    await page.getByText("The tasks can start over from their branches.").waitFor();
    expect(await site.card(id)).toMatchObject({ columnId: "review" });
  });

  it("explains what prevents its completion, and completes once the user has resolved it", async () => {
    const site = await openSite();
    const { repo } = site;
    await writeFile(join(repo, "a.txt"), "one\n");
    await git(repo, "add", ".");
    await git(repo, "commit", "--quiet", "--message", "Add a");
    await git(repo, "push", "--quiet");
    const prompt = "append: a.txt two\ncommit: Say two\nrun: echo new > left.txt";
    const id = await site.addCard({ title: "Say two", prompt });
    const server = await startServer(site.sandbox);
    const page = await openBoard(server.url);
    await cardOf(page, "Say two").click({ button: "right" });
    await page.getByRole("menuitem", { name: "Start Task" }).click();
    await waitForColumn(site, id, "review");

    const complete = columnOf(page, "Review").getByRole("button", { name: "Complete" });
    await git(repo, "-c", "sequence.editor=echo break >", "rebase", "--quiet", "--interactive", "HEAD");
    await complete.click();
    await page.getByText(/The card was not completed\..*left\.txt/s).waitFor();
    await page.getByRole("button", { name: "Include it and complete" }).click();
    await page.getByText(/'main' is being rebased at .* Then complete again\.$/).waitFor();
    await git(repo, "rebase", "--abort");

    await writeFile(join(repo, "a.txt"), "mine\n");
    await complete.click();
    await page.getByText(/The card was not completed\..*a\.txt/s).waitFor();
    expect(await readFile(join(repo, "a.txt"), "utf8")).toBe("mine\n");
    await git(repo, "checkout", "--quiet", "--", "a.txt");
    await page.getByRole("button", { name: "Complete again" }).click();
    await page.getByText("Card completed.").waitFor();
    await soon(() => titlesIn(page, "Done")).toEqual(["Say two"]);
    expect(await readFile(join(repo, "a.txt"), "utf8")).toBe("one\ntwo\n");
    expect(await readFile(join(repo, "left.txt"), "utf8")).toBe("new\n");
  });

  it("isn't merged by a move to Done, but can be completed from the notice", async () => {
    const site = await openSite();
    const id = await site.addCard({ title: "Add a file", prompt: "write: a.txt hello\ncommit: Add a" });
    const server = await startServer(site.sandbox);
    const page = await openBoard(server.url);
    await cardOf(page, "Add a file").focus();
    for (const key of ["Shift+F10", "Enter"]) await page.keyboard.press(key);
    await waitForColumn(site, id, "review");
    await columnOf(page, "Review").getByRole("button", { name: "Complete" }).waitFor();

    await cardOf(page, "Add a file").focus();
    for (const key of ["Space", "ArrowRight", "Space"]) await page.keyboard.press(key);
    await page.getByText(`Moved to Done without merging. Its work is on plenara/${id}.`).waitFor();
    expect(await site.card(id)).toMatchObject({ columnId: "done" });
    await expect(git(site.repo, "show", "main:a.txt")).rejects.toThrow();
    await page.getByRole("button", { name: "Complete" }).press("Enter");
    await soon(() => git(site.repo, "show", "main:a.txt").catch(() => "")).toBe("hello");
    expect(await site.card(id)).toMatchObject({ columnId: "done" });
  });

  it("keeps its work through all moves, and explains what a move doesn't do", async () => {
    const site = await openSite();
    const id = await site.addCard({ title: "Add a file", prompt: "write: a.txt hello\ncommit: Add a" });
    const server = await startServer(site.sandbox);
    const page = await openBoard(server.url);
    const press = async (...keys: string[]) => {
      await cardOf(page, "Add a file").focus();
      for (const key of keys) await page.keyboard.press(key);
    };
    await press("Space", "ArrowRight", "Space");
    await page.getByText("Moved. No agent works on it yet.").waitFor();
    await page.getByRole("button", { name: "Start Task" }).click();
    await waitForColumn(site, id, "review");
    await columnOf(page, "Review").getByRole("button", { name: "Complete" }).waitFor();

    await press("Shift+F10");
    await page.getByRole("menuitem", { name: "Move to Trash" }).click();
    await page.getByText("Moved to the trash.").waitFor();
    await waitForColumn(site, id, "trash");
    await page.getByRole("button", { name: "Undo" }).click();
    await waitForColumn(site, id, "review");

    await press("Space", "ArrowLeft", "ArrowLeft", "Space");
    await waitForColumn(site, id, "backlog");
    expect(await site.record(id)).toMatchObject({ state: "paused" });
    await press("Enter");
    await page.getByRole("button", { name: "Start Task" }).waitFor();
    await page.getByRole("button", { name: "Resume" }).waitFor();
    await page.getByRole("combobox", { name: "Column" }).selectOption("Done");
    await page.getByText(`Moved to Done without merging. Its work is on plenara/${id}.`).waitFor();

    const more = page.getByRole("button", { name: "More ▾" });
    await more.click();
    await page.getByRole("menuitem", { name: "Move to Trash" }).click();
    await page.getByText("Click to expand").click();
    await cardOf(page, "Add a file").click();
    await more.click();
    await page.getByRole("menuitem", { name: "Move to Backlog" }).click();
    await page.getByRole("button", { name: "Start Task" }).waitFor();
    await waitForColumn(site, id, "backlog");
  });

  it("explains why it can't start, and moves back if the server stops while the user drags it", async () => {
    const site = await openSite();
    await site.addCard({ title: "Nowhere", baseRef: "no-such-branch" });
    const server = await startServer(site.sandbox);
    const page = await openBoard(server.url);
    expectPageError(page, /ERR_|Failed to load|WebSocket/);
    const card = cardOf(page, "Nowhere");
    await card.focus();
    for (const key of ["ContextMenu", "Enter"]) await page.keyboard.press(key);
    await page.getByText(/Could not start this task: .*no-such-branch/).waitFor();

    const [from, to] = [await card.boundingBox(), await columnOf(page, "Review").boundingBox()];
    if (!from || !to) throw new Error("The board is not on the screen.");
    await page.mouse.move(from.x + 60, from.y + 20);
    await page.mouse.down();
    await page.mouse.move(to.x + 60, to.y + 100, { steps: 5 });
    await server.kill();
    await page.mouse.up();
    await page.getByText("Couldn't move the card — put it back.").waitFor();
    expect(await titlesIn(page, "Backlog")).toEqual(["Nowhere"]);
  });
});
