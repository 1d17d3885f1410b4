/*
 * Runs the Cowork page in a browser and checks its built-in screens, how forms recover after
 * failed work, how they reset, and the questions put to a department. The first test starts a real
 * server in a sandbox for each state of the team cloud. The others use serveFrame, whose handlers
 * answer the page's calls by procedure name, so a test can fail a request, hold it back or read
 * what was sent. Dialogs and fields are located lazily, so one locator is used again for form
 * after form; a test therefore has to wait until one dialog is gone before it opens the next.
 */
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { missingAppWorkflows } from "../../common/cowork/app-workflows.js";
import { apiOf, openSandbox, openTeamCloud, runProgram, startServer } from "../bench/index.js";
import { openCoworkPage } from "./design-page.js";
import { serveFrame } from "./frame-page.js";

/**
 * With a string, the whole name has to match. Playwright ignores exact for a regular expression,
 * so patterns need their own ^ and $.
 */
const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name, exact: true });
const LIMIT = { timeout: 60_000 };

/** The screens that come with the app. */
const WORKFLOWS = [
  ...["Marketing plan", "Proposal intake", "Google Search Console", "Redirects", "Rewrite or reindex"],
  ...["Google Ads · Performance", "Google Ads · Set up", "Conversion tracking audit", "Batch outbound"],
];

/**
 * A state of the team cloud in which the app's own screens have to open.
 */
interface Cloud {
  /** What the list of proposals shows. Null if its button is missing. */
  documents: RegExp | null;
  /**
   * With "seed", the registry is filled before the server starts. With "silence", the cloud is
   * configured as usual but stops answering.
   */
  prepare?: "seed" | "silence";
}

/**
 * The key completes the test's title. Only the entry with isMissing skips the cloud's
 * configuration, and the checks below use that property to tell the two shapes apart.
 */
const CLOUDS: Record<string, Cloud | { documents: RegExp; isMissing: true }> = {
  "without a team cloud": { documents: /^These documents come with a team cloud\.$/, isMissing: true },
  "with an empty registry": { documents: null },
  "after the registry's first filling": { documents: /^Proposal & Scope$/, prepare: "seed" },
  "while the team cloud is silent": { documents: /chip catalog/, prepare: "silence" },
};

it.each(Object.entries(CLOUDS))("opens the app's own screens on a new machine %s", async (_, cloud) => {
  const sandbox = openSandbox();
  // The in check narrows the union: an entry with isMissing has no prepare property to read.
  const prepare = "isMissing" in cloud ? undefined : cloud.prepare;
  if (!("isMissing" in cloud)) {
    const team = await openTeamCloud();
    const settings = { enabled: true, workersUrl: team.url, apiToken: team.token };
    // The settings have to be stored before the seed command runs, because that command is a
    // separate run of the program on the same sandbox.
    await runProgram(sandbox, ["config", "set", "cloud", JSON.stringify(settings)]);
    if (prepare === "seed") await runProgram(sandbox, ["capabilities-seed", "--apply"]);
    if (prepare === "silence") team.replace("* /**", { silent: true });
  }
  // The server starts last, so that it meets the cloud in its prepared state from the beginning.
  const { url } = await startServer(sandbox);
  const page = await openCoworkPage(url);
  for (const name of WORKFLOWS) {
    await button(page, "Marketing").click();
    // Once the registry is filled, it lists the marketing plan in a group of its own, which opens the plan directly.
    const isListed = prepare === "seed" && name === "Marketing plan";
    await button(page, isListed ? /^Strategy/ : /^Built in/).click();
    // Only the start of the button's name has to match, so a description after the title does no
    // harm. The title goes into the pattern unescaped, so a new title with characters such as ( or
    // ? would need escaping.
    if (!isListed) await button(page, new RegExp(`^${name}`)).click();
    await page.getByRole("dialog", { name, exact: true }).waitFor();
    // count() doesn't wait, so this looks for an alert just once, after the dialog has appeared.
    expect(await page.getByRole("alert").count()).toBe(0);
    await page.keyboard.press("Escape");
    // Without this wait, the next round could click while the old dialog still covers the menu.
    await page.getByRole("dialog").waitFor({ state: "detached" });
  }
  await button(page, "Marketing").click();
  // The button depends on whether a cloud is configured, not on whether it answers: it has to be
  // enabled even while the cloud is silent.
  expect(await button(page, /^Build Your Own/).isEnabled()).toBe(!("isMissing" in cloud));
  await page.keyboard.press("Escape");
  if (cloud.documents) {
    await button(page, "Proposals").click();
    await page.getByText(cloud.documents).waitFor();
    await page.keyboard.press("Escape");
  } else expect(await button(page, "Proposals").count()).toBe(0);

  const { coworker } = apiOf({ url });
  // This chip runs only where the registry was filled. The design below has to start in all four
  // states, since a rejected call would fail the test.
  if (prepare === "seed") await coworker.runChip.mutate({ chipId: "sow", request: "reply: The scope." });
  await coworker.runDna.mutate({ projectName: "Bakery", brandDescription: "reply: The design." });
  await page.getByPlaceholder("Ask your coworker").fill("reply: Here you are.");
  await page.keyboard.press("Enter");
  // The exact match matters: the user's own message, "reply: Here you are.", contains the same
  // words and would otherwise match before the answer arrives.
  await page.getByText("Here you are.", { exact: true }).waitFor(LIMIT);
});

/**
 * How to reach a form, and what the list of items shows once its work has failed.
 */
interface Form {
  open: readonly RegExp[];
  /** The procedure that starts the work. */
  begin: string;
  /**
   * These fields are spread over the served item, so an input given here replaces the recorded
   * request. The search review's item, for example, carries only a url, while the design's item
   * keeps the whole request.
   */
  item: object;
  /**
   * Set for forms in which an account has to be chosen before the work can start.
   */
  hasAccount?: true;
}
/**
 * The clicks that lead to a built-in screen, in order. For "Redirects" they are Marketing, then
 * Built in, then the button that starts with Redirects.
 */
const builtIn = (name: string) => [/^Marketing$/, /^Built in/, new RegExp(`^${name}`)];

/**
 * Each key is also the item's id and title, and part of the typed text. Failed items stay in the
 * list, where they are found by the start of their name, so no key may be the beginning of
 * another.
 */
const FORMS: Record<string, Form> = {
  "a search review": {
    ...{ open: builtIn("Google Search Console"), begin: "coworker.runGscReview" },
    item: { type: "marketing", kind: "search-review", input: { url: "a.example" } },
  },
  "a classification": {
    ...{ open: builtIn("Rewrite or reindex"), begin: "seo.classifyPages" },
    item: { type: "seo", kind: "tracked-run", input: { kind: "classify-pages" } },
  },
  "a review of ads": {
    ...{ open: builtIn("Google Ads · Performance"), begin: "ads.startReview", hasAccount: true },
    item: { type: "ads", kind: "tracked-run", input: { kind: "ads-review" } },
  },
  "a plan of ads": {
    ...{ open: builtIn("Google Ads · Set up"), begin: "ads.startSetup", hasAccount: true },
    item: { type: "ads", kind: "tracked-run", input: { kind: "ads-setup" } },
  },
  "a design": {
    ...{ open: [/^Vediza DAV$/], begin: "coworker.runDna" },
    item: { type: "dna", kind: "design" },
  },
};

it("restores all texts of a form whose work has failed, and opens the next form empty", async () => {
  // The handler for listItems returns this same array, so an item pushed later shows up at the
  // page's next read.
  const items: object[] = [];
  // Requests by item id. A form can get its texts back from here even if its item carries a
  // shorter input; an unknown id yields null.
  const requests = new Map<string, unknown>();
  const { url, procedures } = await serveFrame({
    "coworker.listProjects": () => [],
    "coworker.listItems": () => items,
    "coworker.runRequest": (input) => requests.get(Object(input).itemId) ?? null,
    "capabilities.catalog": () => ({ groups: missingAppWorkflows([]), available: true, hasCloud: true }),
    "capabilities.preview": () => null,
    "brand.list": () => [],
    "board.listShowcaseSlugs": () => [],
    "ads.identities": () => ({ identities: [], signedOut: false }),
    "ads.accounts": () => ({ accounts: [{ id: "123-456-7890", name: "Acme" }], readAt: "" }),
  });
  const page = await openCoworkPage(url);
  // The last dialog is the one on top when two are open. The locator is evaluated anew at each
  // use, so it fits each form in turn.
  const dialog = page.getByRole("dialog").last();
  // Leaves out the inputs that can't take free text: fill() rejects files, radio buttons and
  // checkboxes, and a date needs its own format.
  const fields = dialog.locator(
    "textarea, input:not([type=file], [type=radio], [type=checkbox], [type=date])",
  );
  // evaluateAll() doesn't wait for elements. Without the wait for the first field, a form that is
  // still opening would yield an empty list.
  const words = async () => {
    await fields.first().waitFor();
    return fields.evaluateAll((all) => all.map((field) => Object(field).value));
  };
  for (const [title, { open, begin, item, hasAccount }] of Object.entries(FORMS)) {
    // The executor runs at once, so the handler is in place before the form opens. The promise
    // resolves when the form's request arrives.
    const started = new Promise<void>((done) => {
      procedures.set(begin, (request) => {
        const at = new Date().toISOString();
        requests.set(title, request);
        items.push({
          ...{ id: title, title, input: request, ...item, status: "failed", error: "The line was busy." },
          ...{ createdAt: at, updatedAt: at },
        });
        done();
        // The page is told that work has begun, although the item already counts as failed. The
        // failure thus reaches the page through the list and not as an error of this call.
        return { jobId: "j", itemId: title, status: "working" };
      });
    });
    const openForm = async () => {
      for (const name of open) await button(page, name).last().click();
    };
    await openForm();
    if (hasAccount) {
      await page.getByText("Which account?").click();
      await page.getByRole("option", { name: /^Acme/ }).click();
    }
    // fields.all() returns what is there at that moment, so at least one field has to be present
    // first.
    await fields.first().waitFor();
    for (const field of await fields.all()) await field.fill(`Words for ${title}`);
    // Reads the values back from the fields instead of assuming them, so the later comparison also
    // holds for a field that changes its input.
    const typed = await words();
    await dialog.getByRole("button").last().click();
    await started;
    await page.getByRole("dialog").waitFor({ state: "detached" });
    await page
      .getByRole("complementary", { name: "Recent work" })
      .getByRole("button", { name: new RegExp(`^${title}`) })
      .click();
    await button(page, "Try again").click();
    // The title is part of the comparison so that a failure tells which form it concerns.
    expect([title, await words()]).toEqual([title, typed]);
    await page.keyboard.press("Escape");
    // The next form must be empty.
    await openForm();
    // Rules out only the typed words. A field that starts with a default value still passes.
    expect((await words()).join()).not.toContain("Words");
    await page.keyboard.press("Escape");
  }
});

it("resets a form together with the file that was read into it", async () => {
  const { url } = await serveFrame({
    "coworker.listProjects": () => [],
    "capabilities.catalog": () => ({ groups: missingAppWorkflows([]), available: true, hasCloud: true }),
    "capabilities.preview": () => null,
    "ads.identities": () => ({ identities: [], signedOut: false }),
    "ads.accounts": () => ({ accounts: [], readAt: "" }),
  });
  const page = await openCoworkPage(url);
  const dialog = page.getByRole("dialog").last();
  const buffer = Buffer.from("URL,Keyword\nhttps://shop.example/lamp,lamp\n");
  for (const name of ["Redirects", "Rewrite or reindex", "Google Ads · Set up"]) {
    for (const step of builtIn(name)) await button(page, step).last().click();
    await dialog.locator("textarea").first().fill("Words");
    await dialog
      .locator("input[type=file]")
      .first()
      .setInputFiles({ name: "own.csv", mimeType: "text/csv", buffer });
    await dialog.getByText("own.csv").waitFor();
    await button(page, "Reset").click();
    // The question is a second dialog above the form with a button of the same name, so it is
    // addressed by its title.
    await page.getByRole("dialog", { name: "Reset the form" }).getByRole("button", { name: "Reset" }).click();
    await dialog.getByText("own.csv").waitFor({ state: "detached" });
    expect(await dialog.locator("textarea").first().inputValue()).toBe("");
    await page.keyboard.press("Escape");
  }
});

it("keeps a department's answer below its own question, even if the next question fails", async () => {
  const tables = "How many tables did we sell?";
  // The executor replaces this empty function at once. Calling leave() later lets the held request
  // go on.
  let leave = () => {};
  const hasLeft = new Promise<void>((resolve) => {
    leave = resolve;
  });
  const chip = { id: "sales", label: "Sales", description: "", sampleSummary: "", hasSkill: true };
  const served = await serveFrame({
    "coworker.listProjects": () => [],
    "capabilities.catalog": (asked) =>
      Object(asked).family === "department"
        ? {
            groups: [{ id: "a", label: "a", skills: [{ ...chip, inputs: [], result: null }] }],
            available: true,
          }
        : { groups: [], available: false, hasCloud: false },
    "capabilities.runDepartmentChip": async (asked) => {
      // The question about lamps waits until the dialog is closed, and then fails like the one
      // about chairs. Only the question about tables gets an answer.
      if (Object(asked).question === "And lamps?") await hasLeft;
      if (Object(asked).question !== tables) throw new Error("The books are closed.");
      return { answerId: "a", answer: "1,240 were sold.", dataAsOf: null, definitions: [] };
    },
  });
  const page = await openCoworkPage(served.url);
  const open = async () => {
    await button(page, "Departments").click();
    await page
      .getByRole("dialog")
      .getByRole("button", { name: /^Sales/ })
      .click();
  };
  await open();
  const field = page.getByLabel("Your question");
  for (const [question, outcome] of [
    [tables, "1,240 were sold."],
    ["And chairs?", "The books are closed."],
  ] as const) {
    await field.fill(question);
    await button(page, "Ask").click();
    await page.getByText(outcome).waitFor();
  }
  await page.keyboard.press("Escape");
  await open();
  expect(await field.inputValue()).toBe("And chairs?");
  const dialog = page.getByRole("dialog", { name: "Sales" });
  // The newest error comes first, then the answered question directly above its answer. \s+ allows
  // for the line breaks that innerText puts between blocks.
  const answer = /The books are closed\.\s+How many tables did we sell\?\s+1,240 were sold\./;
  expect(await dialog.innerText()).toMatch(answer);

  await field.fill("And lamps?");
  await button(page, "Ask").click();
  await page.keyboard.press("Escape");
  // The request may fail only after the dialog is hidden, because the error of a closed dialog is
  // what this part is about.
  await dialog.waitFor({ state: "hidden" });
  leave();
  // The click waits for this button, which leads back to the dialog.
  await button(page, "Open it").click();
  expect(await dialog.innerText()).toMatch(answer);
  // The error must not appear a second time behind the dialog, where the user can't read it.
  expect(await page.getByText("The books are closed.").count()).toBe(1);
});
