/*
 * Checks the rules and texts for deploy runs: which steps a run has, what blocks them, when it
 * continues by itself, how its state is worded and which step comes next. It also covers reading
 * host names. Runs are built with `runOf`, which fills in defaults and parses them with
 * `deployRunSchema`, so a test names just the fields that matter to it. Lease times are compared
 * with the fixed `NOW`, except in the last test, which uses the real clock.
 */
import { describe, expect, it } from "vitest";
import { type DeployRun, deployRunSchema } from "../../../../common/deploy/records.js";
import { nextStep } from "../../../../common/deploy/step-rules.js";
import { hostnameOf, splitHostList, typedHostname } from "./host-names.js";
import { blockedSteps, playbookSteps } from "./playbooks.js";
import {
  canRestore,
  dnsRecordGroups,
  hasLiveHosting,
  isLiveHostingRun,
  liveUrlOfRun,
  needsAutoAdvance,
  nothingToConfirmText,
} from "./run-rules.js";
import {
  deployErrorText,
  deployPermissionBadge,
  runSummary,
  stepStateLabel,
  targetLabels,
} from "./run-texts.js";

/**
 * The index signature admits further fields, such as `leaseUntil` or `heldByMe`. The schema parses
 * them at run time.
 */
type Step = { key?: string; kind?: string; status?: string; data?: object; [field: string]: unknown };

/** Returns a run with these steps. By default, a step has passed and runs on a machine. */
function runOf(steps: Step[], more: object = {}): DeployRun {
  // Later spreads win, so `more` overrides the defaults of the run and `step` those of a step.
  // Indexes start at 0: the second step has the key `step-1` and the title "Step 1".
  return deployRunSchema.parse({
    ...{ id: "1", siteId: "7", playbook: "hosting", environment: "production", status: "active" },
    ...{ domain: "acme.example", startedByName: "Pat", ...more },
    steps: steps.map((step, idx) => ({
      ...{ idx, key: `step-${idx}`, title: `Step ${idx}`, kind: "machine", status: "passed" },
      ...step,
    })),
  });
}

const keysOf = (...args: Parameters<typeof playbookSteps>) => playbookSteps(...args).map(({ key }) => key);

describe("the steps of a run", () => {
  it("exclude those that an environment or option doesn't need", () => {
    expect(keysOf("hosting", "staging")).toEqual([
      "preflight",
      "fetch",
      "stage",
      "confirm-forms",
      "upload",
      "go-live",
      "smoke",
    ]);
    expect(keysOf("hosting", "production")).toHaveLength(12);
    expect(keysOf("wordpress", "production")).toHaveLength(10);
    expect(keysOf("wordpress", "production")).not.toContain("dns");
    // Host changes bring back `dns` and a tag id brings back `tracking`, so the 10 steps become
    // 12.
    expect(keysOf("wordpress", "production", { hostChanges: true, tagIds: ["G-1"] })).toHaveLength(12);
  });

  it("are blocked only by failed checks", () => {
    // `permission` is unknown and not failed, so "Upload the files" and "Go live", which need it,
    // must be missing from the result.
    const checks = [
      { key: "repo", status: "failed" },
      { key: "domain", status: "failed" },
      { key: "hosting", status: "failed" },
      { key: "permission", status: "unknown" },
    ] as const;
    const blocked = blockedSteps(checks, playbookSteps("hosting", "production"));
    // The domain step lists `hosting` before `domain`, although the checks have them the other way
    // round, because the order comes from the step's needs.
    expect(blocked.map(({ title, by }) => [title, by.join()])).toEqual([
      ["Fetch the design source", "repo"],
      ["Stage the site files", "repo"],
      ["Connect the domain", "hosting,domain"],
      ["Check DNS and certificate", "domain"],
      ["Start billing", "hosting"],
    ]);
  });
});

/**
 * Stands for the passed step whose data holds the scan's result. An empty list means that no forms
 * were found, while undefined means that nothing was recorded, so the user still has to confirm.
 */
const scan = (forms: unknown): Step => ({ key: "stage", data: { forms } });
const formTest = (data: object): Step => ({ key: "form-test", data });
const confirmForms: Step = { key: "confirm-forms", kind: "manual", status: "pending" };
const confirmInbox: Step = { ...confirmForms, key: "confirm-inbox" };

// The last two columns are the text expected for the last step and whether the run goes on without
// the user. A step that has nothing to confirm gives a text and continues. A running `brain` step
// continues without a text, unless its data says `retiring`.
it.each<[string, Step[], string | null, boolean]>([
  ["no forms", [scan([]), confirmForms], "No forms found.", true],
  ["forms", [scan([{ page: "a", label: "b" }]), confirmForms], null, false],
  ["a scan that recorded nothing", [scan(undefined), confirmForms], null, false],
  ["a refused list", [scan([]), { ...confirmForms, status: "failed" }], null, false],
  [
    "a later launch",
    [formTest({ firstLaunch: false }), confirmInbox],
    "Not the first launch of acme.example; no test sent.",
    true,
  ],
  [
    "no test",
    [formTest({ firstLaunch: true, sent: [], byHand: [] }), confirmInbox],
    "No form test was sent; nothing to confirm.",
    true,
  ],
  ["a test by hand", [formTest({ firstLaunch: true, sent: [], byHand: ["a"] }), confirmInbox], null, false],
  ["a step of the cloud", [{}, { kind: "brain", status: "running" }], null, true],
  [
    "one that ends by itself",
    [{}, { kind: "brain", status: "running", data: { retiring: true } }],
    null,
    false,
  ],
  ["one that nobody began", [{}, { kind: "brain", status: "pending" }], null, false],
])("decides whether the run continues by itself: %s", (_, steps, text, isAutomatic) => {
  const run = runOf(steps);
  const last = run.steps.at(-1);
  expect(last && nothingToConfirmText(last, run.steps, run.domain)).toBe(text);
  expect(needsAutoAdvance(run)).toBe(isAutomatic);
  // A run that was cancelled must not continue, whatever its steps would allow.
  expect(needsAutoAdvance({ ...run, status: "cancelled" })).toBe(false);
});

/**
 * The leases below lie just before, at or well before this time, so the expected labels don't
 * depend on the clock.
 */
const NOW = Date.parse("2026-05-04T12:00:00Z");
const running: Step = { status: "running", actorName: "Mia" };

// A lease that ends exactly at `NOW` still holds, while one that ended a second earlier makes the
// step "Interrupted" and offers a retry. For a `brain` step, an expired lease means "Waiting"
// without a retry. The name is left out if the user holds the step.
it.each<[Step, string, boolean]>([
  [{ status: "failed" }, "Failed", true],
  [{ ...running, kind: "brain", leaseUntil: "2026-05-04T11:00:00Z" }, "Waiting", false],
  [{ ...running, leaseUntil: "2026-05-04T11:59:59Z" }, "Interrupted", true],
  [{ ...running, leaseUntil: "2026-05-04T12:00:00Z" }, "Running on Mia's machine", false],
  [{ ...running, heldByMe: true }, "Running", false],
  [{ status: "skipped" }, "Skipped", false],
])("labels a step's state: %o", (step, label, retry) => {
  const [only] = runOf([step]).steps;
  expect(only && stepStateLabel(only, NOW)).toEqual({ label, retry });
});

/**
 * Has passed by default, so its host name counts as live.
 */
const live: Step = { key: "go-live", data: { hostname: "www.acme.example" } };

// The name is that of the running step's actor, or else of whoever started the run. With nothing
// left to do, the count stays at the last step, 2 of 2, instead of going past it. Only a
// production run is summed up as live while the inbox is unconfirmed.
it.each<[string, DeployRun, string]>([
  ["an ended run", runOf([{}], { status: "cancelled" }), "Cancelled · Pat"],
  ["a colleague's step", runOf([{}, running, {}]), "Deploying · step 2 of 3 · Mia"],
  ["nothing left", runOf([{}, { status: "skipped" }]), "Deploying · step 2 of 2 · Pat"],
  ["a restore", runOf([{ status: "pending" }], { playbook: "restore" }), "Restoring · step 1 of 1 · Pat"],
  ["the wait for a mail", runOf([live, confirmInbox]), "Live; waiting for inbox confirmation"],
  [
    "the same on staging",
    runOf([live, confirmInbox], { environment: "staging" }),
    "Deploying · step 2 of 2 · Pat",
  ],
])("sums up %s", (_, run, text) => expect(runSummary(run)).toBe(text));

it("offers to stop live hosting, and to restore an earlier version", () => {
  const done = runOf([live], { status: "succeeded" });
  const staged = runOf([live], { status: "succeeded", environment: "staging" });
  const stateOf = (runs: DeployRun[]) => [hasLiveHosting(runs), canRestore(runs)];
  // Staging runs count for neither. One succeeded production run means live hosting, but restoring
  // takes two, since there has to be an earlier version to return to.
  expect(stateOf([staged, staged])).toEqual([false, false]);
  expect(stateOf([staged, done])).toEqual([true, false]);
  expect(stateOf([done, done])).toEqual([true, true]);
  // This run is still active although the site is live. Once the run has succeeded, the same step
  // no longer makes it one.
  expect(isLiveHostingRun(runOf([live, confirmInbox]))).toBe(true);
  expect(isLiveHostingRun(done)).toBe(false);
  expect(liveUrlOfRun(done)).toBe("https://www.acme.example/");
  // The address is known only when the go-live step has passed, even if its data already has a
  // host name.
  expect(liveUrlOfRun(runOf([{ ...live, status: "running" }]))).toBeNull();
});

it("lists the DNS step's own records, or else those of the domain step, until the step has passed", () => {
  const record = { type: "CNAME", name: "www", value: "sites.example" };
  // The string beside the record isn't a record, so it must not appear in the groups.
  const recorded = (name: string) => ({ data: { records: { [name]: [record, "rubbish"] } } });
  const groupsOf = (dns: Step) => {
    const { steps } = runOf([
      { key: "connect-domain", ...recorded("old.example") },
      { key: "dns", status: "running", ...dns },
    ]);
    return steps.map((step) => dnsRecordGroups(step, steps));
  };
  // The first list belongs to the domain step, which shows none of its own records. The DNS step
  // falls back to them while it has none itself.
  expect(groupsOf({})).toEqual([[], [["old.example", [record]]]]);
  expect(groupsOf(recorded("new.example"))).toEqual([[], [["new.example", [record]]]]);
  expect(groupsOf({ status: "passed" })).toEqual([[], []]);
});

it("shows whether the user may deploy", () => {
  const labelOf = (key: "permission" | "repo" | "hosting", mayDeploy = true) =>
    deployPermissionBadge([{ key, status: "failed" }], mayDeploy).label;
  // A user who may not deploy gets this label whichever check failed. For one who may, a failed
  // `hosting` check alone changes nothing.
  expect(labelOf("hosting", false)).toBe("No deploy permission");
  expect(labelOf("permission")).toBe("No deploy permission");
  expect(labelOf("repo")).toBe("Missing repo access");
  expect(labelOf("hosting")).toBe("You can deploy");
  // Undefined checks stand for results that haven't arrived yet.
  expect(deployPermissionBadge(undefined, true).label).toBe("Checking…");
});

it("names the colleague who runs a step, or else shows the error", () => {
  // The holder is read from `data.cause` of the error. Without a holder, the error's own message
  // is shown.
  const refusal = (cause: unknown) => Object.assign(new Error("The step is taken."), { data: { cause } });
  expect(deployErrorText(refusal({ status: 409, holder: "Mia" }))).toBe("Running on Mia's machine.");
  expect(deployErrorText(refusal({ status: 409 }))).toBe("The step is taken.");
});

it("accepts host names as people paste them", () => {
  expect(splitHostList(" a.example, b.example  c.example,, ")).toEqual([
    "a.example",
    "b.example",
    "c.example",
  ]);
  expect(splitHostList(" , ")).toEqual([]);
  expect(hostnameOf("https://www.acme.example/menu")).toBe("www.acme.example");
  // `acme` has no scheme, so it isn't a complete address.
  expect([hostnameOf("acme"), hostnameOf(null)]).toEqual(["", ""]);
  for (const pasted of [
    "acme.example",
    " acme.example ",
    "acme.example/menu",
    "https://acme.example:8443/?a=1",
  ])
    expect(typedHostname(pasted)).toBe("acme.example");
  // This can't be parsed, so the typed text comes back unchanged instead of an empty string.
  expect(typedHostname("https://")).toBe("https://");
});

it("counts the sites of a WordPress target if there is only one", () => {
  const [hosting, one, two] = [
    { kind: "hosting", label: "Kelvaro" },
    { kind: "wordpress", label: "Old host" },
    { kind: "wordpress", label: "New host" },
  ] as const;
  // Two of the three sites are on WordPress, which gives the "(2)". With two WordPress targets,
  // nothing here tells which one a site belongs to, so no count is expected.
  const sites = [{ platform: "wordpress" }, {}, { platform: "wordpress" }];
  expect(targetLabels([hosting, one], sites)).toEqual(["Kelvaro", "Old host (2)"]);
  expect(targetLabels([one, two], sites)).toEqual(["Old host", "New host"]);
});

// The number is the index of the step that was just refused. It is passed over if another step can
// go on, but offered again if the others name it in `after`. The far-off lease keeps the last row
// valid under the real clock.
it.each<[string, Step[], number | null, string]>([
  ["the first that can go on", [{}, { status: "pending" }, { status: "pending" }], null, "Step 1"],
  ["another than was just refused", [{ status: "pending" }, { status: "pending" }], 0, "Step 1"],
  [
    "the refused one again, since the others wait for it",
    [{ status: "pending" }, { status: "pending", after: ["step-0"] }],
    0,
    "Step 0",
  ],
  [
    "none while somebody is working",
    [{ status: "running", actorName: "Mia", leaseUntil: "2999-01-01T00:00:00Z" }],
    null,
    "Running on Mia's machine.",
  ],
])("offers this next step: %s", (_, steps, refused, expected) => {
  const next = nextStep(runOf(steps), Date.now(), refused);
  // `nextStep` returns either a step or a text that says why there is none.
  expect(typeof next === "string" ? next : next.title).toBe(expected);
});
