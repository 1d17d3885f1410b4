/*
 * Tests the editor, the diffs and the panels of the Focus page in a browser, against a server and
 * a git repository made for each test. `openSession` prepares the repository, the session and the
 * page, and hands back what a test needs to change files from outside or to add comments.
 * `misplacedLines` and `slantedLines` measure the drawn lines inside the browser and return the
 * bad ones, so an empty list means success. Focus is often checked indirectly: keys go to whatever
 * has it, and a wrong focus makes a later wait fail.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { expect, it } from "vitest";
import { mutate } from "../../server/lib/loopback-rpc.js";
import { agentEvent, answerTool, makeRepo, openSandbox, startServer } from "../bench/index.js";
import { openFocusPage } from "./focus-page.js";

const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
/**
 * The final newline gives the editor an empty last line, which is why `misplacedLines` adds "" to
 * the lines that it expects.
 */
const textOf = (lines: readonly string[]) => `${lines.join("\n")}\n`;

/** Each line contains its number. */
const OLD = Array.from({ length: 90 }, (_, index) => `line ${index + 1}`);
/** Some lines are deleted, including the first ones. Others are new or changed, including the last one. */
const NEW = [
  ...OLD.slice(2, 20),
  ...OLD.slice(24, 40),
  ...["new 1", "new 2", "new 3"],
  ...OLD.slice(40, 60),
  ...["changed 61", "changed 62"],
  ...OLD.slice(62, 89),
  "changed 90",
];

interface SessionOptions {
  /** The lines of `a.txt` in the last commit. `now` has the current ones. */
  committed?: readonly string[];
  now?: readonly string[];
  width?: number;
  height?: number;
  /** The answer of `gh pr view`. Without it, there is no pull request. */
  pullRequest?: object;
}

/**
 * The order matters: the file is overwritten after the commit, so the difference stays
 * uncommitted, and `gh` gets its answer before the server starts. The session is named and saved
 * before the page opens, because it is then found by that name.
 */
async function openSession(options: SessionOptions = {}) {
  const { committed = OLD, now = NEW, width = 1440, height = 1000, pullRequest } = options;
  const sandbox = openSandbox();
  const repo = await makeRepo({
    ...{ sandbox, origin: true, files: { "a.txt": textOf(committed) } },
    run: ["checkout -b work"],
  });
  const file = join(repo, "a.txt");
  writeFileSync(file, textOf(now));
  answerTool(sandbox, {
    ...{ tool: "gh", args: ["pr", "view"] },
    ...(pullRequest
      ? { stdout: JSON.stringify(pullRequest) }
      : { exit: 1, stderr: "no pull requests found" }),
  });
  const { url } = await startServer(sandbox);
  const { id: sessionId } = await mutate<{ id: string }>(url, "focus.create", {});
  await mutate(url, "focus.updateSetup", { sessionId, patch: { name: "Checkout", workingProjectDir: repo } });
  await mutate(url, "focus.save", { sessionId });
  const page = await openFocusPage(url, { viewport: { width, height } });
  await page.getByText("Checkout").first().click();
  // Adds comments by calls to the server, not through the page, so a test must wait until the page
  // shows them.
  const comment = async (lines: readonly number[]) => {
    for (const line of lines) {
      const range = { path: "a.txt", startLine: line, endLine: line };
      await mutate(url, "focus.review.add", { sessionId, ...range, body: `About ${line}` });
    }
  };
  return { sandbox, page, folder: repo, file, comment };
}

/** Clicks each visible line. Returns those where the caret went into another line, or the line number is wrong. */
function misplacedLines(editor: Locator, lines: readonly string[]): Promise<unknown[]> {
  // The callback runs in the browser and can't see this module, so the expected lines go in as an
  // argument. They must differ from each other, as a line's number is found by its text.
  return editor.evaluate(
    (content, texts) => {
      const middle = (element: Element) => {
        const { top, height } = element.getBoundingClientRect();
        return top + height / 2;
      };
      // In a diff, a changed line starts with + or -.
      const textOfLine = (line: Element | null | undefined) => line?.textContent?.replace(/^[+-]/, "");
      const lineAround = (node: Node | null) =>
        textOfLine((node instanceof Element ? node : node?.parentElement)?.closest(".cm-line"));
      const numbers = content.closest(".cm-editor")?.querySelectorAll(".cm-lineNumbers .cm-gutterElement");
      let count = 0;
      const wrong = [...content.querySelectorAll(".cm-line")].flatMap((line) => {
        const point = { clientX: line.getBoundingClientRect().left + 12, clientY: middle(line) };
        const target = document.elementFromPoint(point.clientX, point.clientY);
        // A line that is scrolled out of view or covered by something else has another element, or
        // none, at this point. It is skipped and not counted.
        if (!target || !line.contains(target)) return [];
        count += 1;
        const press = { ...point, bubbles: true, cancelable: true, detail: 1, view: window };
        target.dispatchEvent(new MouseEvent("mousedown", press));
        target.dispatchEvent(new MouseEvent("mouseup", press));
        const caret = lineAround(document.getSelection()?.anchorNode ?? null);
        const beside = [...(numbers ?? [])].findLast((other) => Math.abs(middle(other) - point.clientY) < 8);
        const number = Number(beside?.textContent);
        const text = textOfLine(line) ?? "";
        return caret === text && number === texts.indexOf(text) + 1 ? [] : [{ text, caret, number }];
      });
      // Without enough clicked lines, an empty result would prove little, so this returns a
      // message and the caller's comparison with [] fails.
      return count < 5 ? [`Only ${count} lines are in sight`] : wrong;
    },
    [...lines, ""],
  );
}

/** Returns the lines that both texts contain, but at different heights. */
function slantedLines(view: Locator): Promise<unknown[]> {
  // Compares by text. A line found on one side only falls back to its own height, so its
  // difference is 0 and it isn't reported. Tops of 100 and 101 pass, 100 and 103 don't. Empty
  // lines are left out.
  return view.evaluate((merge) => {
    const topsOf = (side: string) =>
      new Map(
        [...merge.querySelectorAll(`${side} .cm-line`)].map((line) => [
          line.textContent,
          Math.round(line.getBoundingClientRect().top),
        ]),
      );
    const old = topsOf(".cm-merge-a");
    return [...topsOf(".cm-merge-b")].filter(
      ([text, top]) => text && Math.abs((old.get(text) ?? top) - top) > 1,
    );
  });
}

it("puts the caret into the clicked line, and aligns equal lines, whatever is between them", async () => {
  const { page, file, comment } = await openSession();
  const editor = page.getByRole("textbox", { name: "Code editor" });
  const sideBySide = page.locator(".cm-mergeView");
  const [oldText, newText] = [".cm-merge-a .cm-content", ".cm-merge-b .cm-content"].map((side) =>
    sideBySide.locator(side),
  ) as [Locator, Locator];

  // Ends in the side-by-side view, so that it can run a second time. The heights are polled
  // because the layout may still be settling. The clicks are checked once after that, since they
  // move the caret.
  const lookAtDiffs = async () => {
    await button(page, "Changes").click();
    await page.getByRole("group", { name: "a.txt" }).getByRole("button").first().click();
    await newText.getByText("line 3", { exact: true }).waitFor();
    await expect.poll(() => slantedLines(sideBySide)).toEqual([]);
    for (const key of ["Home", "End"]) {
      await newText.press(`Control+${key}`);
      await newText.getByText(key === "End" ? "changed 90" : "line 3", { exact: true }).waitFor();
      await expect.poll(() => slantedLines(sideBySide)).toEqual([]);
      expect(await misplacedLines(newText, NEW)).toEqual([]);
      expect(await misplacedLines(oldText, OLD)).toEqual([]);
    }
    await button(page, "Inline").click();
    expect(await misplacedLines(page.getByRole("textbox", { name: "Changes" }), NEW)).toEqual([]);
    await button(page, "Side by side").click();
  };
  await lookAtDiffs();
  await comment([1, 3, 18, 33, 36, 40]);
  await page.reload();
  await page.getByRole("note").first().waitFor();
  await lookAtDiffs();

  await button(page, "Open file").click();
  await page.getByRole("note").first().waitFor();
  expect(await misplacedLines(editor, NEW)).toEqual([]);
  const shorter = NEW.filter((text) => text !== "line 4" && text !== "line 7");
  writeFileSync(file, textOf(shorter));
  await page.locator(".cm-claude-removed").first().waitFor();
  expect(await misplacedLines(editor, shorter)).toEqual([]);
});

it("restores typed text after Escape, after a page reload and after reloading the file", async () => {
  const { page, file } = await openSession();
  const editor = page.getByRole("textbox", { name: "Code editor" });
  const openComment = async () => {
    await editor.getByText("line 4", { exact: true }).click();
    await page.keyboard.press("Control+Alt+m");
    return page.getByLabel("Comment", { exact: true });
  };
  const openPullRequest = async () => {
    await button(page, "Changes").click();
    await button(page, "Open pull request").first().click();
    return page.getByLabel("Title");
  };
  await button(page, "a.txt").click();
  await (await openComment()).fill("Why this one?");
  await page.keyboard.press("Escape");
  await (await openPullRequest()).fill("Shorter lines");
  await page.keyboard.press("Escape");
  await page.reload();
  expect(await (await openComment()).inputValue()).toBe("Why this one?");
  await button(page, "Cancel").click();
  await button(page, "Discard and leave").click();
  expect(await (await openComment()).inputValue()).toBe("");
  await page.keyboard.press("Escape");
  expect(await (await openPullRequest()).inputValue()).toBe("Shorter lines");
  await page.keyboard.press("Escape");

  await editor.getByText("line 4", { exact: true }).click();
  await page.keyboard.press("End");
  await page.keyboard.type(" of mine");
  writeFileSync(file, textOf(["theirs", ...NEW.slice(3), "their end"]));
  await button(page, "Compare").click();
  const compared = page.getByRole("dialog").locator(".cm-merge-b .cm-content");
  await compared.press("Control+End");
  await compared.getByText("changed 90").waitFor();
  await button(page, "Close").last().click();
  await button(page, "Reload").click();
  await editor.getByText("theirs").waitFor();
  // Ctrl+Z goes to whatever has the focus, so the editor must have it first. The undo then takes
  // back the reload and returns the typed text.
  await expect.poll(() => editor.evaluate((element) => element === document.activeElement)).toBe(true);
  await page.keyboard.press("Control+z");
  await editor.getByText("line 4 of mine").waitFor();
});

it("keeps the focus in the text and the caret in its line, whatever the user opens and closes", async () => {
  const { page, folder } = await openSession();
  writeFileSync(join(folder, "b.txt"), "other");
  // Matches the editor only while it has the focus, so each use below also checks that the focus
  // is in the text.
  const text = page.getByRole("textbox", { name: "Code editor" }).and(page.locator(":focus"));
  const tab = (name: string) => page.getByRole("tab", { name });
  await button(page, "a.txt").click();
  await text.press("Control+g");
  await page.getByLabel("Go to line").fill("40");
  await page.keyboard.press("Enter");
  await button(page, "b.txt").click();
  await text.getByText("other").waitFor();
  await tab("a.txt").click();
  await text.press("End");
  await page.getByText(/^Ln 40, Col [^1]/).waitFor();
  await page.reload();
  await page.getByText("Ln 40, Col 1", { exact: true }).waitFor();

  // The desktop window leaves Ctrl+W to the page.
  await tab("a.txt").click();
  await text.press("x");
  await text.press("Control+w");
  await button(page, "Discard").click();
  await text.getByText("other").press("Control+w");
  await tab("b.txt").waitFor({ state: "detached" });
  await button(page, "b.txt").press("F2");
  await page.getByRole("dialog", { name: "Rename" }).press("Escape");
  await button(page, "b.txt").press("Delete");
  await button(page, "Delete").click();
  await button(page, "b.txt").waitFor({ state: "detached" });
});

it("supports the keys of Emacs", async () => {
  const { page } = await openSession();
  const editor = page.getByRole("textbox", { name: "Code editor" });
  await button(page, "a.txt").click();
  await page.getByLabel("Editor keys").selectOption("Emacs");
  await editor.getByText("line 4", { exact: true }).click();
  await expect
    .poll(async () => {
      await page.keyboard.press("Control+e");
      return page.getByText("Ln 2, Col 7").isVisible();
    })
    .toBe(true);
  await page.keyboard.press("Control+a");
  await page.keyboard.type("my ");
  await editor.getByText("my line 4").waitFor();
});

it("leaves room for the changed files and the tabs, whatever else is open", async () => {
  const { page, comment } = await openSession({
    ...{ width: 1366, height: 768 },
    pullRequest: {
      ...{ number: 7, title: "Shorter lines", url: "https://github.com/a/b/pull/7", state: "OPEN" },
      ...{ isDraft: false, baseRefName: "main", headRefName: "work", reviewDecision: "", additions: 5 },
      ...{ mergeable: "CONFLICTING", deletions: 8, statusCheckRollup: [{ conclusion: "FAILURE" }] },
    },
  });
  await comment([1, 3, 18, 33, 36, 40]);
  await button(page, "a.txt").click();
  await button(page, "Changes").click();
  await page.getByText("#7 Shorter lines").waitFor();
  await page.getByText("Review (6)").waitFor();
  const row = page.getByRole("group", { name: "a.txt" });
  expect((await row.boundingBox())?.height).toBeGreaterThan(20);
  await row.getByRole("button", { name: "Stage" }).click();
  await page.getByLabel("Commit message").fill("Shorten");
  await button(page, "Commit 1").click();
  await page.getByText("Committed", { exact: true }).waitFor();

  await button(page, "Expand Notes").click();
  await page.getByTitle("Put the console beside the editor").click();
  for (const width of [1280, 1440]) {
    await page.setViewportSize({ width, height: 800 });
    const tab = page.getByRole("tab", { name: "a.txt" });
    expect((await tab.boundingBox())?.width).toBeGreaterThan(40);
    // A click also fails if something covers the tab, which its width alone wouldn't show.
    await tab.click();
  }
});

it("starts an agent in a new session on a small screen, and moves the focus to it", async () => {
  const { sandbox, page, folder } = await openSession({ width: 1024, height: 768 });
  await button(page, "← Sessions").click();
  await button(page, "New session").click();
  const setup = page.getByRole("complementary", { name: "Session setup" });
  const start = setup.getByRole("button", { name: "Spawn Claude" });
  await setup.getByRole("button", { name: "Skills" }).click();
  // No folder is chosen yet, so this click must put the focus into the folder field. The next line
  // types without selecting a field itself.
  await start.click();
  await page.keyboard.type(folder);
  await start.click();
  await setup.waitFor({ state: "detached" });
  await page.locator("[data-terminal-id] textarea:focus").waitFor();
  await page.keyboard.type("reply: Here");
  await page.keyboard.press("Enter");
  await agentEvent(sandbox.agentDir, "prompt", ({ text }) => text === "reply: Here");
});
