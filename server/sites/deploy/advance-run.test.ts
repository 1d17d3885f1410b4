/*
 * Tests how `advanceRun` claims, runs, stops and finishes a step. Before each test, a new fixture
 * machine is opened with a run that is moved on to its fetch step. The first group passes in small
 * functions as the runner of that step, and the second covers steps that wait for a person. The
 * tests compare the message that the caller gets, which is null when the call passes the step, and
 * the step's record in the fixture. A colleague is played by the same process with another brain
 * function.
 */
import { mkdir, readdir, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { stopBoundRuns } from "../../lib/process/until-server-stops.js";
import { getDeployScratchDir } from "../../store/paths.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import { type AdvanceContext, advanceRun } from "./advance-run.js";
import { CloudRuns } from "./cloud-runs.js";
import { openDeploys, SITE } from "./deploy.fixture.js";
import type { MachineStepRunner } from "./machine-step.js";

type Machine = Awaited<ReturnType<typeof openDeploys>>;

const TIMES = { heartbeatMs: 30, patienceMs: 20_000, againMs: 10 };

let machine: Machine;
let runId: string;
beforeEach(async () => {
  machine = await openDeploys();
  runId = machine.deploys.start({ siteId: SITE.id }).id;
  machine.deploys.skipTo(runId, "fetch");
});

/** Runs the fetch step with `fetch` instead of the program's own runner. */
function fetchWith(fetch: MachineStepRunner, more: Partial<AdvanceContext> = {}) {
  // `more` comes last, so a test can replace any of these values, such as the brain when it acts
  // as a colleague.
  const { config, site } = machine;
  return advanceRun(runId, { config, site, times: TIMES, steps: { fetch }, ...more });
}

/**
 * Looks the step up again on each call, so that a test sees its current state. Some tests also
 * write to the returned object, for example to end a lease early, so it must be the fixture's own
 * record and not a copy.
 */
const step = () => machine.deploys.step(runId, "fetch");
/**
 * Stands for work that goes on until it is stopped: it doesn't resolve, and rejects with the
 * reason of the abort. The listener isn't called for an abort that has already happened, so call
 * this before the signal fires.
 */
const untilStopped = (signal: AbortSignal) =>
  new Promise<never>((_, reject) => signal.addEventListener("abort", () => reject(signal.reason)));

describe("a step on this machine", () => {
  it("runs once, even if several requests start it at the same moment", async () => {
    let runs = 0;
    const fetch: MachineStepRunner = async () => {
      runs += 1;
      return { ok: true, output: "" };
    };
    // The calls start without waiting for each other. One gets to run the step and answers with a
    // null message; the others are told that the machine is busy.
    const answers = await Promise.all([fetchWith(fetch), fetchWith(fetch), fetchWith(fetch)]);
    expect(runs).toBe(1);
    expect(answers.filter(({ message }) => message === null)).toHaveLength(1);
    expect(answers.map(({ message }) => message)).toContain(
      "A step of this run is already running on this machine.",
    );
  });

  it("names the colleague who claimed it first", async () => {
    // Ann gets her own scratch root as well as her own brain, because both machines live in one
    // process and would otherwise share a folder.
    const ann = { brain: machine.brainOf("Ann"), scratchRoot: join(machine.shared.sandbox.root, "ann") };
    const taken = machine.cloud.replace("POST /api/deploy-runs/*/steps/*/claim", {
      ...{ status: 409, json: { error: "Taken.", holder: "Ann" }, times: 1 },
    });
    expect((await fetchWith(async () => ({ ok: true, output: "" }))).message).toBe(
      "Running on Ann's machine.",
    );
    taken();
    await fetchWith(async () => ({ ok: false, output: "No line." }), ann);
    expect(step()).toMatchObject({ status: "failed", output: "No line.", actorName: "Ann" });
  });

  it("passes even if the response to its result is lost, or the cloud is briefly unavailable", async () => {
    const route = "POST /api/deploy-runs/*/steps/*/finish";
    // The first request to finish is carried out but its response is dropped, and the next two get
    // a 502. The step must therefore accept the same result again.
    machine.cloud.replace(route, { isDone: true, drop: true, times: 1 });
    machine.cloud.replace(route, { status: 502, text: "<h1>", times: 2 });
    const { run, message } = await fetchWith(async () => ({ ok: true, output: "Done", data: { sha: "1" } }));
    expect(message).toBeNull();
    // One attempt shows that only the result was sent again, and that the step itself wasn't
    // claimed a second time.
    expect(run.steps[1]).toMatchObject({ status: "passed", attempts: 1, data: { sha: "1" } });
  });

  it("stops when a colleague has taken over its lease", async () => {
    const answer = await fetchWith(async ({ signal }) => {
      // A lease that ended in 1970 has certainly expired, so the cloud lets Ann claim the step.
      step().leaseUntil = new Date(0).toISOString();
      // A colleague claims the step while this machine is still working on it.
      const ann = new CloudRuns(machine.config, machine.brainOf("Ann"));
      await ann.step(runId, 1, "claim");
      return untilStopped(signal);
    });
    expect(answer.message).toBe("Running on Ann's machine.");
    // The step is still running under Ann's name, so the stopped machine hasn't written a result
    // over her claim.
    expect(step()).toMatchObject({ status: "running", holder: "Ann" });
  });

  it("stops when its run is cancelled, and leaves no files", async () => {
    const answer = fetchWith(async ({ scratchDir, signal }) => {
      await writeFile(join(scratchDir, "half"), "");
      // Not awaited, because the runner has to go on to `untilStopped` to hear the abort.
      void machine.app.deploy.cancel({ runId });
      return untilStopped(signal);
    });
    expect((await answer).message).toBe("The run is cancelled.");
    // Nothing awaited the first cancel, so this one is awaited before the test looks for leftover
    // files.
    await machine.app.deploy.cancel({ runId });
    expect(await readdir(getDeployScratchDir())).toEqual([]);
  });

  it("stops with the server, and can be claimed again once its lease has expired", async () => {
    const answer = fetchWith(async ({ signal }) => {
      // Waits for the next turn of the event loop, so that `untilStopped` is already listening
      // when the abort comes.
      setImmediate(stopBoundRuns);
      return untilStopped(signal);
    });
    await expect(answer).rejects.toThrow();
    // Stopping leaves the claim in place, so even the same machine is refused until the lease
    // ends. The claim after that is the second attempt.
    expect((await fetchWith(async () => ({ ok: true, output: "" }))).message).toBe(
      "Running on Pat's machine.",
    );
    step().leaseUntil = new Date(0).toISOString();
    expect((await fetchWith(async () => ({ ok: true, output: "" }))).message).toBeNull();
    expect(step()).toMatchObject({ status: "passed", attempts: 2 });
  });

  it("fails with the message of the error that it throws", async () => {
    const broken: MachineStepRunner = async () => {
      throw new Error("The disk is full.");
    };
    // An ordinary error doesn't reject the call. It ends up as the step's output, and the failed
    // step can be chosen again by the next call.
    await fetchWith(broken);
    expect(step()).toMatchObject({ status: "failed", output: "The disk is full." });
    const untrusted: MachineStepRunner = async () => {
      throw new FolderNotTrustedError({ root: "/repo", displayName: "designs" }, "git");
    };
    // The error must reach the page, which then asks the user to allow the folder. After that, they can retry the step.
    await expect(fetchWith(untrusted)).rejects.toMatchObject({ cause: { type: "FOLDER_NOT_TRUSTED" } });
    expect(step()).toMatchObject({ status: "failed" });
  });

  it("refuses a scratch folder that is a symlink", async () => {
    const elsewhere = join(machine.shared.sandbox.root, "elsewhere");
    await mkdir(elsewhere);
    // The link is in place before the step starts and points to a real folder, so the refusal is
    // due to the link and not to a missing target.
    await symlink(elsewhere, getDeployScratchDir());
    await fetchWith(async () => ({ ok: true, output: "" }));
    expect(step()).toMatchObject({ status: "failed", output: expect.stringContaining("is not a folder.") });
  });
});

describe("a manual step", () => {
  it("waits for a person, or passes if there is nothing to confirm", async () => {
    const { config, site, deploys } = machine;
    deploys.skipTo(runId, "confirm-forms");
    const next = () => advanceRun(runId, { config, site });
    expect((await next()).message).toBe("Confirm the form recipients waits for a person.");
    // An empty list of forms from the stage step leaves nothing to confirm, so the next call
    // passes the step without a person.
    deploys.step(runId, "stage").data = { forms: [] };
    expect((await next()).message).toBeNull();
    expect(deploys.step(runId, "confirm-forms")).toMatchObject({
      status: "passed",
      output: "No forms found.",
    });
  });

  it("runs its check when the user asks for that step", async () => {
    const { config, site, deploys } = machine;
    const options = { hostChanges: true };
    const relaunch = deploys.start({ siteId: SITE.id, playbook: "wordpress", options });
    deploys.skipTo(relaunch.id, "dns");
    const manualChecks = { dns: async () => ({ ok: true, output: "It does." }) };
    const next = (idx?: number) => advanceRun(relaunch.id, { config, site, manualChecks }, idx);
    // The check is supplied here too, but without an index it isn't run. The same call with the
    // step's index runs it.
    expect((await next()).message).toBe("Update DNS waits for a person.");
    await next(deploys.step(relaunch.id, "dns").idx);
    expect(deploys.step(relaunch.id, "dns")).toMatchObject({ status: "passed", output: "It does." });
  });
});
