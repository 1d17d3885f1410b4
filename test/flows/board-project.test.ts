/*
 * Tests three dialogs of an open project: the CLAUDE.md editor, the run panel and the stats. Each
 * test serves an empty board with its own answers for the dialog's calls, and keeps the server's
 * side in local variables such as `content` or `status`. It changes them, or replaces an entry in
 * `site.procedures`, while the page is open. Where the moment between call and answer matters,
 * `held` keeps the answer back until the test has looked at the page or typed something.
 */
import type { Page } from "playwright-core";
import { describe, expect, it } from "vitest";
import { expectPageError } from "../bench/index.js";
import { openBoard, serveBoard } from "./board-page.js";

const PATH = "/home/ann/site/CLAUDE.md";
const textOf = (page: Page) => page.getByRole("textbox", { name: "CLAUDE.md" });
const button = (page: Page, name: string) =>
  page.getByRole("dialog").getByRole("button", { name, exact: true });

/** An answer that a call waits for until the test calls `give`. */
function held() {
  let give = () => {};
  const answer = new Promise<void>((resolve) => {
    give = resolve;
  });
  // The promise runs its function at once, so `give` already is the real `resolve` when it is
  // returned here.
  return { answer, give };
}

describe("the CLAUDE.md editor", () => {
  it("keeps the typed text during a save, after an error and after a reload", async () => {
    // Plays the file on disk: reads return it, and a successful write replaces it.
    let content = "one\n";
    const site = await serveBoard(
      { cards: [], dependencies: [] },
      {
        "project.readClaudeMd": () => ({ content, path: PATH }),
        "project.writeClaudeMd": () => {
          throw new Error("The disk is full.");
        },
        "project.enhanceClaudeMd": () => ({ enhancedContent: "better", costUsd: 0 }),
      },
    );
    const page = await openBoard(site.url);
    expectPageError(page, "500");
    await page.getByRole("button", { name: "CLAUDE.md" }).click();
    // "one" and its line break make 4 characters, and the empty text after the break counts as the
    // second line.
    await page.getByText("4 chars · 2 lines").waitFor();
    expect(await button(page, "Save").isDisabled()).toBe(true);
    await textOf(page).fill("mine");
    await button(page, "Save").click();
    await page.getByText("The disk is full.").waitFor();
    expect(await textOf(page).inputValue()).toBe("mine");

    const saving = held();
    site.procedures.set("project.writeClaudeMd", (input) => {
      // The file changes as soon as the call arrives, but the answer waits for `saving.give()`.
      // The text typed in between is therefore newer than the text being saved.
      content = Reflect.get(Object(input), "content");
      return saving.answer;
    });
    await button(page, "Save").click();
    await textOf(page).fill("mine and more");
    saving.give();
    // Save becomes available again because the box now holds more than was saved. The finished
    // save must not put "mine" back into the box.
    await expect.poll(() => button(page, "Save").isEnabled()).toBe(true);
    expect([content, await textOf(page).inputValue()]).toEqual(["mine", "mine and more"]);

    await button(page, "Enhance").click();
    await button(page, "Revert").waitFor();
    expect(await textOf(page).inputValue()).toBe("better");
    // Revert returns to the text from before Enhance, including the part that isn't saved yet.
    await button(page, "Revert").click();
    expect(await textOf(page).inputValue()).toBe("mine and more");
    await button(page, "Save").click();
    await expect.poll(() => button(page, "Save").isDisabled()).toBe(true);
    expect(content).toBe("mine and more");

    // A colleague changes the file before the user opens it again, so the editor must show the new text.
    await page.keyboard.press("Escape");
    content = "theirs";
    await page.getByRole("button", { name: "CLAUDE.md" }).click();
    await expect.poll(() => textOf(page).inputValue()).toBe("theirs");

    // This draft is left unsaved on purpose. Closing the dialog and reloading the page must both
    // keep it.
    await textOf(page).fill("theirs and mine");
    await page.keyboard.press("Escape");
    await page.reload();
    await page.getByRole("navigation", { name: "Projects" }).getByText("Site", { exact: true }).click();
    await page.getByRole("button", { name: "CLAUDE.md" }).click();
    await page.getByText("Unsaved changes").waitFor();
    expect(await textOf(page).inputValue()).toBe("theirs and mine");
    await button(page, "Save").click();
    await expect.poll(() => content).toBe("theirs and mine");
    const saved = site.calls.findLast(({ procedure }) => procedure === "project.writeClaudeMd");
    // `began` is the text that the editing started from. After the reload it must still be
    // "theirs", so it has to be kept together with the draft.
    expect(saved?.input).toMatchObject({ began: "theirs" });
  });

  it("offers to create the file only if there is none", async () => {
    const site = await serveBoard(
      { cards: [], dependencies: [] },
      {
        "project.readClaudeMd": () => {
          throw new Error("EACCES: permission denied");
        },
        "project.writeClaudeMd": () => ({ ok: true }),
      },
    );
    const page = await openBoard(site.url);
    expectPageError(page, "500");
    await page.getByRole("button", { name: "CLAUDE.md" }).click();
    await page.getByRole("alert").getByText("EACCES: permission denied").waitFor();
    expect(await textOf(page).count()).toBe(0);
    // After a failed read the dialog has a single button, so neither Save nor "Create blank" can
    // overwrite a file that exists but can't be read.
    expect(await page.getByRole("dialog").getByRole("button").count()).toBe(1);

    // A `null` content means that there is no file, which is different from an empty one.
    site.procedures.set("project.readClaudeMd", () => ({ content: null, path: PATH }));
    await button(page, "Create blank").click();
    // The keys go to whatever has the focus, so "Create blank" has to put the cursor into the new
    // editor.
    await page.keyboard.type("# Site");
    await button(page, "Save").click();
    await expect
      .poll(() => site.calls.findLast(({ procedure }) => procedure === "project.writeClaudeMd")?.input)
      .toMatchObject({ content: "# Site" });
  });
});

describe("the run panel", () => {
  const run = {
    projectId: "site",
    branch: "main",
    status: "running",
    url: "",
    command: "npm run dev",
    log: ["ready"],
    error: "",
    startedAt: 1,
  };

  it("opens the address of each run once, unless the run has ended", async () => {
    // This run has an address but has already failed, so opening the panel must not open the link.
    const ended = {
      ...run,
      status: "failed",
      url: "http://localhost:1",
      error: "Server exited with code 1.",
    };
    let status = ended;
    const site = await serveBoard(
      { cards: [], dependencies: [] },
      {
        "project.runStatus": () => status,
        "project.runStart": () => {
          status = { ...run, startedAt: 2 };
          return status;
        },
        "config.openLink": () => ({ ok: true }),
      },
    );
    const opened = () => site.calls.filter(({ procedure }) => procedure === "config.openLink").length;
    const page = await openBoard(site.url);
    const open = () => page.getByRole("button", { name: "Run Project" }).click();
    await open();
    await page.getByText("Server exited with code 1.").waitFor();
    await button(page, "Run").click();
    await page.getByText("Starting, waiting for a URL…").waitFor();
    // The page shows this before the server has started the run.
    await expect.poll(() => status.startedAt).toBe(2);
    expect(opened()).toBe(0);
    // The address arrives later than the start, as from a server that is still booting. It is the
    // same address as that of the failed run, so the address alone can't decide whether a link was
    // opened before.
    status = { ...status, url: "http://localhost:1" };
    await page.getByRole("link", { name: "http://localhost:1" }).waitFor();
    await page.getByRole("dialog").getByText("Close", { exact: true }).click();
    await open();
    // Two seconds cover at least one more poll of the reopened panel. The count must stay at 1,
    // because this run's link was opened before the panel was closed.
    await page.waitForTimeout(2000);
    expect(opened()).toBe(1);
    // A new `startedAt` with the same address counts as a new run, so its link is opened once
    // more.
    status = { ...status, startedAt: 3 };
    // The panel polls every 1.5 seconds.
    await expect.poll(opened, { timeout: 30_000 }).toBe(2);
  });

  it("can't start a run without a branch", async () => {
    const site = await serveBoard(
      { cards: [], dependencies: [] },
      {
        "project.runStatus": () => null,
        "project.branches": () => ({ current: "main", branches: [] }),
      },
    );
    const page = await openBoard(site.url);
    await page.getByRole("button", { name: "Run Project" }).click();
    await page.getByRole("combobox", { name: "Branch" }).click();
    await page.getByText("No branches found").waitFor();
    expect(await button(page, "Run").isDisabled()).toBe(true);
  });
});

describe("the project's stats", () => {
  const nothing = { contributors: [], hotspots: [], monthly: [], topShare: null, refFellBack: false };
  const figures = { totalCommits: 7, contributorCount: 0, active30: 0, active90: 0 };
  const times = { firstCommitAt: null, lastCommitAt: null };
  const stats = { ref: "main", headSha: "abcdef012345", ...nothing, ...figures, ...times };

  it("are only for admins, and show one repository at a time", async () => {
    const reading = held();
    const site = await serveBoard(
      { cards: [], dependencies: [] },
      {
        "project.gitStats": async (input) => {
          const repos = ["api", "page"];
          // A call without a `repo` also gets the answer for "api", which is how the dialog
          // starts.
          if (Reflect.get(Object(input), "repo") !== "page") {
            return { repos, selected: "api", result: { state: "ok", stats } };
          }
          await reading.answer;
          // This answer has no list and no selection. The dialog must keep its own, because the
          // test picks "api" again afterwards.
          return { repos: [], selected: null, result: { state: "empty" } };
        },
      },
    );
    // This page opens before `project.cloudWhoami` names an admin, so it must have no Stats
    // button. The second page opens after that.
    const members = await openBoard(site.url);
    expect(await members.getByRole("button", { name: "Stats" }).count()).toBe(0);
    site.procedures.set("project.cloudWhoami", () => ({ name: "Ann", isAdmin: true }));
    const page = await openBoard(site.url);
    await page.getByRole("button", { name: "Stats" }).click();
    await page.getByText("This project is not on Voxbury, so there are no board stats.").waitFor();
    // The page shows the first seven characters of `headSha`.
    await page.getByText("Read from main at abcdef0.").waitFor();
    expect(site.calls.some(({ procedure }) => procedure === "usage.projectStats")).toBe(false);

    const repository = page.getByRole("combobox", { name: "Repository" });
    await repository.selectOption("page");
    // The old figures have to go while the new answer is still held back. Otherwise the stats of
    // "api" would stand under the name "page".
    await page.getByText("Read from main at abcdef0.").waitFor({ state: "detached" });
    expect(await repository.inputValue()).toBe("page");
    reading.give();
    await page.getByText("This repository has no commits yet.").waitFor();
    await repository.selectOption("api");
    await page.getByText("Read from main at abcdef0.").waitFor();
  });
});
