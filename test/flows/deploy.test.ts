/*
 * Drives the Sites screen against a simulated cloud and checks deploy runs from the first step to
 * the last. A test changes the cloud's runs and steps directly, as a colleague or another machine
 * would, then advances the page's clock so that the next poll shows the change. Objects from
 * deploys.step are live: the tests write to them and later read the page's effect from them. Most
 * waits look for visible text, because a poll's result reaches the page only some time after the
 * clock has moved.
 */
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { advanceToNextPoll, openDeployTeam, openSitesAt } from "./deploy-page.js";

const eventually = <T>(read: () => T) => expect.poll(read, { timeout: 60_000 });
const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name, exact: true });
/**
 * A string matches any part of the accessible name here, so the title of a step is enough to find
 * its row.
 */
const row = (page: Page, title: string) => page.getByRole("listitem", { name: title });
/**
 * Identifies the focused element by its aria-label or, without one, by its text. Expected values
 * therefore have to be the full label or the full text.
 */
const focused = (page: Page) =>
  page.evaluate(
    () => document.activeElement?.getAttribute("aria-label") ?? document.activeElement?.textContent,
  );

/**
 * The form's name becomes the label under which its recipient is asked for, here "Recipient for
 * Order on index.html".
 */
const ORDER = '<form name="Order" data-endpoint="https://formsubmit.co/ajax/1a2b"></form>';

it("deploys a site to staging by keyboard alone", async () => {
  const { deploys, openSites } = await openDeployTeam({
    "index.html": `<h1>Acme</h1><a href="prices.docx">Prices</a>${ORDER}`,
    "prices.docx": "1",
  });
  const page = await openSites();
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  // Looks at the focus before it presses Tab, so it does nothing if the element already has it. It
  // gives up after 41 presses, so an unreachable element fails by name instead of looping forever.
  const tabTo = async (name: string) => {
    for (let stops = 0; (await focused(page)) !== name; stops += 1) {
      if (stops > 40) throw new Error(`Tab does not reach ${name}.`);
      await press("Tab");
    }
  };
  await page.getByText("You can deploy").waitFor();
  await tabTo("Deploy Acme");
  await press("Enter");
  await page.getByText("Repository access").waitFor();
  await tabTo("Start");
  await press("Enter");
  await row(page, "Check access").waitFor();
  await tabTo("Run next: Check access");
  for (const title of ["Check access", "Fetch the design source", "Stage the site files"]) {
    // No Tab is pressed between the steps: the focus has to move to the next button by itself, or
    // a keyboard user would lose their place after each step.
    await eventually(() => focused(page)).toBe(`Run next: ${title}`);
    await press("Enter");
    await row(page, title).getByText("Passed").waitFor();
  }
  await row(page, "Stage the site files").getByText("prices.docx").waitFor();

  // A poll must change neither the half-typed recipient nor the focus.
  await eventually(() => focused(page)).toBe("Recipient for Order on index.html");
  await page.keyboard.type("ann@");
  // Changes another step in the cloud, so that its new text on the page proves that the poll has
  // arrived before typing goes on.
  Object.assign(deploys.step("run-1", "smoke"), { status: "skipped", skipReason: "Mia has looked" });
  await advanceToNextPoll(page);
  await row(page, "Smoke test").getByText("Mia has looked").waitFor();
  await page.keyboard.type("acme.example");
  // A new form counts once it is filled in, even if the user doesn't press its own button.
  await tabTo("Add a form");
  await press("Enter");
  // Fills in page, name and recipient in the order of the fields; Tab moves on after each one.
  for (const text of ["visit.html", "Visit", "eve@acme.example"]) {
    await page.keyboard.type(text);
    await press("Tab");
  }
  await tabTo("Confirm recipients");
  await press("Enter");
  await row(page, "Confirm the form recipients").getByText("Passed").waitFor();
  // The focus has to stay at the finished step, since the smoke test was skipped and the next step
  // is one that uploads files.
  await eventually(() => focused(page)).toBe("Confirm the form recipients");
  expect(deploys.step("run-1", "confirm-forms").data.forms).toMatchObject([
    { label: "Order", confirmedRecipient: "ann@acme.example", source: "scan" },
    { label: "Visit", confirmedRecipient: "eve@acme.example", source: "added" },
  ]);

  await tabTo("Run next: Upload the files");
  for (const title of ["Upload the files", "Go live"]) {
    await eventually(() => focused(page)).toBe(`Run next: ${title}`);
    await press("Enter");
    await row(page, title).getByText("Passed").waitFor({ timeout: 60_000 });
  }
  await page.getByText("Live at").waitFor();
  await page.getByRole("heading", { name: "Acme · Succeeded · Pat" }).waitFor();
  await press("Escape");
  await page.getByRole("dialog").waitFor({ state: "detached" });
});

it("shows whose machine runs a step, and can take over once that machine is gone", async () => {
  const { deploys, openSites } = await openDeployTeam();
  const run = deploys.start({ siteId: "7" }, "Mia");
  deploys.skipTo(run.id, "fetch");
  const fetching = deploys.step(run.id, "fetch");
  // The time this many milliseconds from now, in the format of the cloud's leases.
  const claimFor = (ms: number) => new Date(Date.now() + ms).toISOString();
  // Mia's machine holds the step for ten minutes. As long as the lease runs, the page must offer
  // neither a retry nor the next step.
  Object.assign(fetching, {
    status: "running",
    holder: "Mia",
    actorName: "Mia",
    leaseUntil: claimFor(600_000),
  });
  const page = await openSites();
  await button(page, "Deploying · step 2 of 7 · Mia").click();
  await row(page, "Fetch the design source").getByText("Running on Mia's machine").waitFor();
  // The button is named just "Run next" while nothing can run; once a step can, its title is
  // added.
  expect(await button(page, "Run next").getAttribute("title")).toBe("Running on Mia's machine.");
  expect(await button(page, "Retry").count()).toBe(0);

  // Only the lease ends. The step still counts as running in the cloud, so the page has to
  // conclude from the time that it was interrupted.
  fetching.leaseUntil = claimFor(0);
  await advanceToNextPoll(page);
  await row(page, "Fetch the design source").getByText("Interrupted").waitFor();
  await button(page, "Run next: Fetch the design source").waitFor();
  await button(page, "Retry").click();
  await row(page, "Fetch the design source").getByText("Passed").waitFor();
  // Pat's retry is the first counted attempt, because Mia's was written into the step without
  // running it.
  expect(fetching).toMatchObject({ actorName: "Pat", attempts: 1 });

  const other = await openSitesAt(page.url(), { beside: page });
  await button(other, /^Deploying/).click();
  await button(other, "Cancel run").click();
  await button(other, "Cancel the run").click();
  // The heading still names Mia, who started the run, even though it was cancelled from Pat's
  // page.
  await other.getByRole("heading", { name: "Acme · Cancelled · Mia" }).waitFor();
  // The first page learns of the cancellation only through its next poll.
  await advanceToNextPoll(page);
  await page.getByRole("heading", { name: "Acme · Cancelled · Mia" }).waitFor();
  await page.keyboard.press("Escape");
  await button(page, "Deploy Acme").waitFor();
});

it("keeps a redirect map after a refusal and a reload, and reports when a colleague was faster", async () => {
  const { cloud, deploys, openSites } = await openDeployTeam();
  deploys.targets.push({ id: "wp", label: "WordPress", kind: "wordpress" });
  cloud.sites.wordpress.push({ id: "0f3a-77", name: "Acme shop", siteUrl: "https://acme.example" });
  // The faulty redirect map is refused with status 400, so this error is expected in the browser.
  const page = await openSites({ expectErrors: [/400/] });
  await button(page, "Deploy Acme").click();
  await page.getByLabel("Target").selectOption("WordPress");
  await page.getByLabel("Registry entry").selectOption("Acme shop");
  await button(page, "Start").click();
  await row(page, "Check access").waitFor();
  // The default applies only if the list is empty; it also spares the lines below a check for
  // undefined.
  const [run = deploys.run("")] = deploys.runs;
  expect(run).toMatchObject({ domain: "www.acme.example", options: { registryEntryId: "0f3a-77" } });
  deploys.skipTo(run.id, "redirect-map");
  await advanceToNextPoll(page);
  const map = page.getByRole("textbox", { name: "Redirect map" });
  const lines = Array.from({ length: 300 }, (_, index) => `/old-${index},/new-${index}`);
  await map.fill(lines.join("\n").replace("/new-6", ""));
  await button(page, "Sign off").click();
  await page.getByText('Line 7: "" is not a path or an http(s) URL.').waitFor();
  await page.reload();
  await button(page, /^Deploying/).click();
  // The text has to come from the field, as the reload must not have lost it. The comma in the
  // search text keeps /old-60 from matching.
  await map.fill((await map.inputValue()).replace("/old-6,", "/old-6,/new-6"));
  await button(page, "Sign off").click();
  await row(page, "Enter the redirect map").getByText("Passed").waitFor();
  expect(deploys.step(run.id, "redirect-map").data.redirects).toHaveLength(300);

  deploys.skipTo(run.id, "post-backup");
  await advanceToNextPoll(page);
  await page.getByLabel("Checkpoint name").fill("after the switch");
  // Mia finishes the step while Pat is still filling it in, so the page has to explain why the
  // input is no longer needed.
  Object.assign(deploys.step(run.id, "post-backup"), { status: "passed", actorName: "Mia" });
  await advanceToNextPoll(page);
  await page.getByText("Mia has done this step meanwhile.").waitFor();
});

it("moves the focus from the cloud's last step to what the user has to confirm", async () => {
  const { deploys, openSites } = await openDeployTeam();
  const run = deploys.start({ siteId: "7", environment: "production", domain: "www.acme.example" });
  deploys.skipTo(run.id, "form-test");
  // Keeps the step waiting however often it is looked at, until the test lowers the number again.
  deploys.looksToPass = Number.POSITIVE_INFINITY;
  const page = await openSites();
  await button(page, "Live; waiting for inbox confirmation").click();
  // The pattern fits the button with and without a step's title, so the same locator still finds
  // it once it is disabled.
  const next = button(page, /^Run next/);
  await next.click();
  await row(page, "Send a test through each form").getByText("Waiting").waitFor();
  const box = await next.boundingBox();
  deploys.looksToPass = 1;
  await advanceToNextPoll(page);
  await eventually(() => focused(page)).toBe("Who confirmed receipt");
  expect(await next.isDisabled()).toBe(true);
  // The button must not move when the step's state changes, or the user could click something else
  // by mistake.
  expect(await next.boundingBox()).toEqual(box);
});

it("explains what prevents a deploy, and never starts one twice", async () => {
  const { cloud, deploys, openSites } = await openDeployTeam();
  cloud.documents.set("/api/whoami", { name: "Pat", canDeploySites: false });
  // Accepts any error message, because the test cuts the connection several times.
  const page = await openSites({ expectErrors: [/./] });
  await page.getByText("No deploy permission").waitFor();
  const deploy = button(page, "Deploy Acme");
  expect(await deploy.isDisabled()).toBe(true);
  expect(await deploy.getAttribute("title")).toBe("Needs the sitesDeploy permission (Quellan → Members)");

  cloud.documents.set("/api/whoami", { name: "Pat", canDeploySites: true });
  await page.reload();
  await page.getByText("You can deploy").waitFor();
  // Drops all answers of the cloud until the returned function is called.
  const comeBack = cloud.replace("* /**", { drop: true });
  await deploy.click();
  const dialog = page.getByRole("dialog");
  await dialog.getByText("Could not reach the organization brain.").first().waitFor();
  // A failed check has to end in an error; it must not look as if it were still running.
  expect(await dialog.getByText("Checking…").count()).toBe(0);
  comeBack();
  await button(page, "Check again").click();
  await dialog.getByText("Repository access").waitFor();

  // The page reduces addresses to their host names. The cloud starts the run, but its response gets lost.
  await page.getByLabel("Environment").selectOption("production");
  await page.getByLabel("Hostname").fill("https://shop.acme.example/menu");
  await dialog.getByText("shop.acme.example is available").waitFor();
  // Two spaces and a full address are accepted here: the run receives the two host names
  // acme.example and acme.test.
  await page.getByLabel("Aliases").fill("acme.example  https://acme.test/");
  cloud.replace("POST /api/deploy-runs", { drop: true, isDone: true });
  // With the search for open runs cut off too, the page can't find out yet whether its lost
  // request has started a run.
  const findRuns = cloud.replace("GET /api/deploy-runs/active", { drop: true });
  await button(page, "Start").click();
  await dialog.getByText("Could not reach the organization brain.").waitFor();
  findRuns();
  const findHistory = cloud.replace("GET /api/deploy-runs", { drop: true });
  // Now the search works again, so the second click has to find the run that exists instead of
  // starting another.
  await button(page, "Start").click();
  await row(page, "Check access").waitFor();
  const history = page.getByRole("region", { name: "History" });
  await history.getByText("Could not reach the organization brain.").waitFor();
  findHistory();
  await page.clock.fastForward(15_000);
  await history.getByText("Running").waitFor();
  // Comparing with an array also checks its length, so this fails if the second click has started
  // a second run.
  expect(deploys.runs).toMatchObject([
    { environment: "production", domain: "shop.acme.example", aliases: ["acme.example", "acme.test"] },
  ]);
});

it("doesn't pass a step by itself while the user adds a form to it", async () => {
  const { cloud, deploys, openSites } = await openDeployTeam();
  const run = deploys.start({ siteId: "7" }, "Pat");
  deploys.skipTo(run.id, "confirm-forms");
  // An empty scan leaves nothing to confirm, which is the case in which the page passes the step
  // by itself.
  deploys.step(run.id, "stage").data = { forms: [] };
  const page = await openSites();
  await button(page, /^Deploying/).click();
  await page.getByText("The scan found no forms.").waitFor();
  await button(page, "Add a form").click();
  await page.getByLabel("New form page").fill("order.html");
  const polls = () => cloud.requestsTo("GET /api/deploy-runs/*").length;
  const before = polls();
  // Waits for a further poll to reach the cloud. Without it, the step could be untouched merely
  // because the page hadn't looked again.
  await page.clock.fastForward(20_000);
  await eventually(polls).toBeGreaterThan(before);
  // Closing the dialog loses nothing that the user typed, and the step can't run yet.
  await page.keyboard.press("Escape");
  await button(page, /^Deploying/).click();
  expect(await page.getByLabel("New form page").inputValue()).toBe("order.html");
  expect(await button(page, "Run next").isDisabled()).toBe(true);
  expect(deploys.step(run.id, "confirm-forms").attempts).toBe(0);

  // Withdrawing the unfinished form removes the only reason to wait, so the step now passes
  // without a click.
  await button(page, "Cancel").click();
  await page.clock.fastForward(20_000);
  await row(page, "Confirm the form recipients").getByText("Passed").waitFor();
  expect(deploys.step(run.id, "confirm-forms").output).toBe("No forms found.");
});

it("doesn't take a site offline while a colleague works on it", async () => {
  const { cloud, deploys, openSites } = await openDeployTeam();
  const production = { siteId: "7", environment: "production", domain: "acme.example" };
  // The site has a finished production deploy, which is separate from the run that Mia starts
  // next.
  deploys.start(production).status = "succeeded";
  const run = deploys.start({ siteId: "7" }, "Mia");
  // Marks the site as retired, as the page reads the new state from the cloud after its request.
  cloud.handle("POST /api/deploy-sites/*/retire-hosting", () => {
    Object.assign(cloud.sites.deployed[0] ?? {}, { status: "retired" });
    return { json: { ok: true } };
  });
  const page = await openSites();
  await button(page, /^Deploying/).click();
  await button(page, "Stop hosting").click();
  const question = page.getByRole("dialog", { name: "Stop hosting Acme?" });
  await question.waitFor();
  const first = deploys.step(run.id, "preflight");
  const leaseUntil = new Date(Date.now() + 600_000).toISOString();
  // Mia's step begins while Pat is being asked. The open question has to disappear, since its
  // answer would no longer be allowed.
  Object.assign(first, { status: "running", holder: "Mia", actorName: "Mia", leaseUntil });
  await advanceToNextPoll(page);
  await question.waitFor({ state: "detached" });
  expect(await button(page, "Stop hosting").isDisabled()).toBe(true);

  // Ends both the work and the lease, after which the site may be taken offline again.
  Object.assign(first, { status: "passed", leaseUntil: null });
  await advanceToNextPoll(page);
  await row(page, "Check access").getByText("Passed").waitFor();
  await button(page, "Stop hosting").click();
  // The button that opens the question has the same name, so the click is limited to the dialog.
  await page
    .getByRole("dialog", { name: /^Stop hosting/ })
    .getByRole("button", { name: "Stop hosting" })
    .click();
  await page.getByText("1 retired.").waitFor();
  // A single request in total also shows that none was sent while Mia's step was running.
  expect(cloud.requestsTo("POST /api/deploy-sites/*/retire-hosting")).toHaveLength(1);
});
