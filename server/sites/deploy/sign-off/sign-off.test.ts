/*
 * Covers the redirect map parser directly, and the sign-off procedures through the app with a
 * fixture in place of the team cloud. Each procedure test starts with a fresh production run whose
 * stage step already lists one scanned form. The tests look at the sentence the user gets, at the
 * requests that reach the cloud and at what the step records.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { CloudRuns } from "../cloud-runs.js";
import { openDeploys, SITE } from "../deploy.fixture.js";
import { parseRedirectMap } from "./redirect-map.js";

describe("parsing a redirect map", () => {
  // The second text combines a header in mixed case, Windows line ends, a blank line, quoted cells
  // and both separators.
  it.each<[string, string[]]>([
    ["no url changes.", []],
    ['old\tNew\r\n\r\n"/a" , "/b"\r\n/c\thttps://shop.example/c', ["/a /b", "/c https://shop.example/c"]],
  ])("accepts %j", (text, rows) => {
    const map = parseRedirectMap(text);
    // A refused map makes this expression false, which equals no list of rows, so the test fails
    // then too.
    expect(map.ok && map.redirects.map(({ from, to }) => `${from} ${to}`)).toEqual(rows);
  });

  it.each([
    ["", "Enter the redirect map, or No URL changes."],
    ["old,new", "Enter the redirect map, or No URL changes."],
    ["/a,/b\nold,new", 'Line 2: "old" is not a path or an http(s) URL.'],
    ["/a,/b?c,d", "Line 1: expected two values, old and new."],
    ["/a,https:// b", 'Line 1: "https:// b" is not a path or an http(s) URL.'],
    ["/a,/a", "Line 1: old and new are the same."],
    ["/a,/b\n\n/a,/c", "Line 3: /a is already redirected on line 1."],
  ])("refuses %j", (text, error) => {
    expect(parseRedirectMap(text)).toEqual({ ok: false, error });
  });
});

describe("signing off a manual step", () => {
  const scanned = {
    page: "a.html",
    label: "A",
    action: "/x",
    service: "unknown",
    recipient: null,
    key: null,
  };
  // Keeps the page, action and key of the scanned form, which are what ties a confirmation to it.
  const confirmed = { ...scanned, confirmedRecipient: "ann@acme.example", source: "scan" };
  let machine: Awaited<ReturnType<typeof openDeploys>>;
  let runId: string;
  beforeEach(async () => {
    machine = await openDeploys();
    const start = { siteId: SITE.id, environment: "production" };
    runId = machine.deploys.start(start).id;
    // Sets the stage step's result by hand, so the pages needn't be fetched and scanned first.
    machine.deploys.step(runId, "stage").data = { forms: [scanned] };
  });

  // Reads `runId` at the time of the call, so a test can switch to another run and still use this
  // helper.
  const signOff = (key: string, fields: Record<string, string>) =>
    machine.app.deploy.signOff({ runId, idx: machine.deploys.step(runId, key).idx, fields });

  // One field more than the 20 that are allowed.
  const many = Object.fromEntries(Array.from({ length: 21 }, (_, at) => [`field ${at}`, ""]));
  const withNobody = JSON.stringify([confirmed, { ...confirmed, confirmedRecipient: "nobody" }]);
  // The last case gets the sentence about 2000 characters, not the one about 200, so the general
  // field limit is applied before the rules of the step.
  it.each<[string, string, Record<string, string>]>([
    ["confirm-forms", "The form list is not valid JSON.", { forms: "[" }],
    ["confirm-forms", "The form list is not valid.", { forms: "{}" }],
    ["confirm-forms", "Confirm the form A on a.html.", { forms: "[]" }],
    ["confirm-forms", "Form 2: enter a valid email address.", { forms: withNobody }],
    ["confirm-inbox", "Enter who confirmed the email arrived, in at most 200 characters.", {}],
    ["dns", "Only a manual step can be signed off.", {}],
    ["confirm-inbox", "At most 20 fields.", many],
    ["confirm-inbox", "A field holds at most 2000 characters.", { confirmedWith: "a".repeat(2_001) }],
  ])("refuses %s: %j", async (key, sentence, fields) => {
    await expect(signOff(key, fields)).rejects.toThrow(sentence);
    // Fields are checked before the step is claimed, so a refusal leaves the step untouched for
    // the next attempt.
    expect(machine.cloud.requestsTo("POST /api/deploy-runs/*/steps/*/*")).toEqual([]);
  });

  it("records what was confirmed, even if an earlier attempt was interrupted", async () => {
    const step = machine.deploys.step(runId, "confirm-forms");
    // Only the first finish request fails. The claim before it has succeeded, so the step stays
    // with Pat, and the second sign-off has to get past a claim that the same user already holds.
    machine.cloud.replace("POST /api/deploy-runs/*/steps/*/finish", { status: 500, text: "", times: 1 });
    // The scan didn't find a form on b.html. It is recorded as well, because the user may add
    // forms.
    const added = { ...confirmed, page: "b.html", source: "added" };
    const fields = { forms: JSON.stringify([confirmed, added]) };
    await expect(signOff("confirm-forms", fields)).rejects.toThrow("The brain answered 500.");
    expect(step).toMatchObject({ status: "running", holder: "Pat" });
    await signOff("confirm-forms", fields);
    expect(step).toMatchObject({ status: "passed", data: { forms: [confirmed, added] } });
  });

  it("refuses while a colleague has the step", async () => {
    const ann = new CloudRuns(machine.config, machine.brainOf("Ann"));
    // Step 3 of this playbook is confirm-forms. As Ann holds it, the refused claim is passed on
    // instead of being ignored.
    await ann.step(runId, 3, "claim");
    await expect(signOff("confirm-forms", { forms: JSON.stringify([confirmed]) })).rejects.toMatchObject({
      code: "CONFLICT",
      cause: { cause: { status: 409, holder: "Ann" } },
    });
  });

  it("ends the run if a form has a wrong recipient", async () => {
    const { app } = machine;
    // Step 2 is a different step, so it can't be rejected, and the run goes on to the valid
    // rejection below.
    await expect(app.deploy.rejectForms({ runId, idx: 2, page: "a.html" })).rejects.toThrow(
      "Only Confirm the form recipients can be rejected.",
    );
    const { status, steps } = await app.deploy.rejectForms({ runId, idx: 3, page: "a.html" });
    expect([status, steps[3]?.output]).toEqual([
      "failed",
      "Fix the form on a.html in the design repo, then start a new run.",
    ]);
  });

  it("records the backup and the redirects of a relaunch", async () => {
    // Replaces the run from `beforeEach`, because this test needs the steps of the wordpress
    // playbook.
    runId = machine.deploys.start({ siteId: SITE.id, playbook: "wordpress" }).id;
    const data = (key: string) => machine.deploys.step(runId, key).data;
    await expect(signOff("backup", { checkpointName: "Before" })).rejects.toThrow(
      "Enter the checkpoint name and id.",
    );
    await signOff("backup", { checkpointName: " Before ", checkpointId: "7" });
    // The new address has 100,002 characters, far beyond the 2000 that `confirmedWith` may hold,
    // so a long map isn't cut or refused.
    await signOff("redirect-map", { redirects: `/a,/b${"c".repeat(100_000)}` });
    expect([data("backup"), data("redirect-map")]).toMatchObject([
      { checkpoint: { name: "Before", id: "7" } },
      { redirects: [{ from: "/a" }] },
    ]);
  });
});
