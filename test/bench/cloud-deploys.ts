/*
 * Imitates the cloud's API for deploys, where a run is a list of steps taken from a playbook.
 * `start` creates the run, `act` lets clients claim, renew, finish or skip steps, and `end` closes
 * a step and settles the run's status. Steps of the kind "brain" have no worker: they pass after a
 * client has read the run often enough, which `looked` counts. Time comes from `now`, so a test
 * can let leases expire without waiting. The class's fields are the shared state, and tests may
 * set them before or between requests.
 */
import type { CloudHandler, CloudReply, CloudRequest, Route } from "./cloud-http.js";

/** A step in the team cloud's format. */
export interface CloudDeployStep {
  /**
   * The step's place in `steps`. Paths address a step by this number, not by its key.
   */
  idx: number;
  key: string;
  title: string;
  kind: "machine" | "manual" | "brain";
  status: "pending" | "running" | "passed" | "failed" | "skipped";
  needs: string[];
  /**
   * The key of the step before it in this run, or empty for the first. Both lists are information
   * for the client: `act` doesn't check them.
   */
  after: string[];
  skippable: boolean;
  attempts: number;
  /**
   * A person's name, not a token. Null for steps that the cloud does itself.
   */
  holder: string | null;
  leaseUntil: string | null;
  actorName: string | null;
  startedAt: string | null;
  finishedAt: string | null;
  skipReason: string | null;
  output: string | null;
  data: Record<string, unknown>;
  /** How often a client has read the run since this step started. Only counted for steps that the cloud does itself. */
  looks: number;
}

export interface CloudDeployRun {
  id: string;
  siteId: string;
  playbook: string;
  environment: string;
  status: string;
  domain: string;
  aliases: string[];
  targetId: string | null;
  targetLabel: string;
  options: Record<string, unknown>;
  sourceRef: string | null;
  startedByName: string;
  startedAt: string;
  steps: CloudDeployStep[];
}

/**
 * The last part lists needs separated by spaces: "hosting domain" becomes two needs.
 */
type StepPlan = [key: string, title: string, kind: CloudDeployStep["kind"], needs?: string];

const HOSTING: StepPlan[] = [
  ["preflight", "Check access", "machine"],
  ["fetch", "Fetch the design source", "machine", "repo"],
  ["stage", "Stage the site files", "machine", "repo"],
  ["confirm-forms", "Confirm the form recipients", "manual"],
  ["upload", "Upload the files", "machine", "permission"],
  ["connect-domain", "Connect the domain", "brain", "hosting domain"],
  ["dns", "Check DNS and certificate", "brain", "domain"],
  ["go-live", "Go live", "brain", "permission"],
  ["smoke", "Smoke test", "brain"],
  ["billing", "Start billing", "brain", "hosting"],
  ["form-test", "Send a test through each form", "brain"],
  ["confirm-inbox", "Confirm the test email arrived", "manual"],
];
/**
 * Left out for each environment except "production". A hosting run has 12 steps there and 7
 * elsewhere.
 */
const NOT_FOR_STAGING = ["connect-domain", "dns", "billing", "form-test", "confirm-inbox"];

const WORDPRESS: StepPlan[] = [
  ["preflight", "Check access", "machine"],
  ["backup", "Make a host checkpoint", "manual", "wordpress"],
  ["baseline", "Record the current site", "machine"],
  ["redirect-map", "Enter the redirect map", "manual"],
  ["build", "Build and review the site", "manual", "wordpress"],
  ["rehearsal", "Confirm the rehearsal and rollback", "manual", "wordpress"],
  ["go-live", "Switch the site live", "manual", "wordpress"],
  ["dns", "Update DNS", "manual", "wordpress"],
  ["post-backup", "Make a post-switch checkpoint", "manual", "wordpress"],
  ["checks", "Run launch checks", "machine"],
  ["tracking", "Check tracking tags", "machine"],
  ["search-console", "Submit the sitemap in Search Console", "manual"],
];

const PATH = "/api/deploy-runs";

/** Deploys of client websites. The test controls their state and their clock. */
export class CloudDeploys {
  targets: Record<string, unknown>[] = [
    { id: "hosting", label: "Kelvaro hosting", kind: "hosting", isDefault: true },
  ];
  hosting: Record<string, unknown> = { canHost: true };
  /** Who owns the site of each domain. */
  owners: Record<string, string> = {};
  traffic: unknown = { hosts: [] };
  runs: CloudDeployRun[] = [];
  /** The files that were uploaded for each run, by path. */
  files = new Map<string, Map<string, { type: string; bytes: Uint8Array }>>();
  /** Runs that accept no more files. */
  sealed = new Set<string>();
  /** Names by token. All other tokens belong to Pat. */
  people = new Map<string, string>();
  /** How often a client must read the run before a step of the cloud has passed. */
  looksToPass = 2;
  /**
   * A holder who sends no heartbeat for this long can lose the step to someone else.
   */
  leaseMs = 300_000;
  /** How far the test has moved the cloud's clock forward. */
  skippedMs = 0;

  /**
   * Leases and timestamps both use this clock. Raising `skippedMs` by more than `leaseMs` makes
   * the leases held so far expire.
   */
  now(): number {
    return Date.now() + this.skippedMs;
  }

  /**
   * For tests, where an unknown id is a mistake and should stop the test. The routes search for
   * themselves, because they must answer 404 instead.
   */
  run(id: string): CloudDeployRun {
    const run = this.runs.find((each) => each.id === id);
    if (!run) throw new Error(`There is no run ${id}.`);
    return run;
  }

  step(runId: string, key: string): CloudDeployStep {
    const step = this.run(runId).steps.find((each) => each.key === key);
    if (!step) throw new Error(`The run has no step ${key}.`);
    return step;
  }

  /** Marks all steps before this one as passed. */
  skipTo(runId: string, key: string): void {
    // Only sets the status, and stops at the step with this key. With a key that the run doesn't
    // have, it marks the whole run.
    for (const step of this.run(runId).steps) {
      if (step.key === key) return;
      step.status = "passed";
    }
  }

  /**
   * Both tests and the POST route create runs here, so both get the same defaults.
   */
  start(input: Partial<CloudDeployRun> & { siteId: string }, startedByName = "Pat"): CloudDeployRun {
    const { playbook = "hosting", environment = "staging", options = {} } = input;
    const { hostChanges, tagIds }: { hostChanges?: unknown; tagIds?: unknown } = options;
    // Two WordPress steps depend on the options: "dns" needs `hostChanges`, and "tracking" needs
    // `tagIds`.
    const plan =
      playbook === "wordpress"
        ? WORDPRESS.filter(([key]) => (key !== "dns" || hostChanges) && (key !== "tracking" || tagIds))
        : HOSTING.filter(([key]) => environment === "production" || !NOT_FOR_STAGING.includes(key));
    // The order matters: `input` replaces the defaults above it, while the values below it replace
    // `input`. So a caller can't bring its own steps. Numbers and `after` come from the filtered
    // plan: in staging, "go-live" has the number 5 and follows "upload", but in production it has
    // the number 7 and follows "dns".
    const run: CloudDeployRun = {
      id: `run-${this.runs.length + 1}`,
      status: "active",
      domain: "",
      aliases: [],
      targetId: null,
      targetLabel: playbook === "wordpress" ? "WordPress" : "Kelvaro hosting",
      sourceRef: null,
      startedByName,
      startedAt: this.time(),
      ...input,
      playbook,
      environment,
      options,
      steps: plan.map(([key, title, kind, needs = ""], idx) => ({
        ...{ idx, key, title, kind, status: "pending", attempts: 0, looks: 0, data: {} },
        ...{ holder: null, leaseUntil: null, actorName: null, startedAt: null, finishedAt: null },
        ...{ skipReason: null, output: null, skippable: !["fetch", "stage", "upload"].includes(key) },
        needs: needs.split(" ").filter(Boolean),
        after: idx === 0 ? [] : [plan[idx - 1]?.[0] ?? ""],
      })),
    };
    this.runs.push(run);
    return run;
  }

  private time(laterMs = 0): string {
    return new Date(this.now() + laterMs).toISOString();
  }

  /**
   * Since unknown tokens share one name, two of them count as the same holder. A test that needs
   * two people must add at least one to `people`.
   */
  private nameOf({ token = "" }: CloudRequest): string {
    return this.people.get(token) ?? "Pat";
  }

  /** Returns the run as this person sees it. */
  private shown(run: CloudDeployRun, name: string): CloudDeployRun {
    // `heldByMe` depends on who asks, so it goes into a copy and isn't stored in the run.
    return {
      ...run,
      steps: run.steps.map((step) => ({
        ...step,
        heldByMe: step.status === "running" && step.holder === name,
      })),
    };
  }

  routes(): [Route, CloudHandler][] {
    const answer = (request: CloudRequest, run: CloudDeployRun): CloudReply => ({
      json: { run: this.shown(run, this.nameOf(request)) },
    });
    // Finds the run by the first part of the path and passes on the rest, so handlers don't deal
    // with unknown runs.
    const withRun =
      (
        handle: (request: CloudRequest, run: CloudDeployRun, ...parts: string[]) => CloudReply,
      ): CloudHandler =>
      (request, id, ...parts) => {
        const run = this.runs.find((each) => each.id === id);
        return run ? handle(request, run, ...parts) : { status: 404, json: { error: "No such run." } };
      };
    const list = (request: CloudRequest, runs: CloudDeployRun[]): CloudReply => ({
      json: { runs: runs.map((run) => this.shown(run, this.nameOf(request))) },
    });
    return [
      ["GET /api/deploy-targets", () => ({ json: { targets: this.targets } })],
      ["GET /api/deploy-hosting", () => ({ json: this.hosting })],
      ["GET /api/deploy-traffic", () => ({ json: this.traffic })],
      [
        "GET /api/deploy-domain",
        ({ query }) => ({ json: { owner: this.owners[query.hostname ?? ""] ?? null } }),
      ],
      [
        `GET ${PATH}`,
        (request) =>
          list(
            request,
            this.runs.filter(({ siteId }) => siteId === request.query.siteId),
          ),
      ],
      [`GET ${PATH}/*`, withRun((request, run) => answer(request, this.looked(run)))],
      [
        `GET ${PATH}/active`,
        (request) =>
          list(
            request,
            this.runs.filter(({ status }) => status === "active"),
          ),
      ],
      [`POST ${PATH}`, (request) => answer(request, this.start(Object(request.body), this.nameOf(request)))],
      [
        `POST ${PATH}/*/cancel`,
        withRun((request, run) => {
          run.status = "cancelled";
          // Gives up the steps in progress. Finished steps keep their status and results.
          for (const step of run.steps)
            if (step.status === "running") Object.assign(step, FREE, { status: "pending" });
          return answer(request, run);
        }),
      ],
      [
        `POST ${PATH}/*/steps/*/*`,
        withRun((request, run, idx, verb = "") => {
          // The number arrives as text. One outside the list finds no step and gives a 404.
          const step = run.steps[Number(idx)];
          if (!step) return { status: 404, json: { error: "No such step." } };
          // `act` returns undefined when it worked, and then the reply is the changed run.
          return this.act(request, run, step, verb) ?? answer(request, run);
        }),
      ],
      [`PUT ${PATH}/*/files/**`, withRun((request, run, path = "") => this.keep(request, run, path))],
    ];
  }

  /** Changes a step, for example claims or finishes it. Returns the refusal, or undefined if it worked. */
  private act(
    request: CloudRequest,
    run: CloudDeployRun,
    step: CloudDeployStep,
    verb: string,
  ): CloudReply | undefined {
    const name = this.nameOf(request);
    const refused = (error: string, more = {}): CloudReply => ({ status: 409, json: { error, ...more } });
    // Comes before the verbs, so a cancelled, failed or completed run accepts no more changes.
    if (run.status !== "active") return refused(`The run is ${run.status}.`);
    // A step without a lease isn't held: parsing the empty text gives NaN, and the comparison is
    // false.
    const isHeld = step.status === "running" && Date.parse(step.leaseUntil ?? "") > this.now();
    const body: { status?: "passed" | "failed"; output?: string; data?: object; reason?: string } = Object(
      request.body,
    );
    switch (verb) {
      case "claim":
      case "run":
        // Also refuses the current holder, who has to send a heartbeat instead. Once the lease has
        // expired, anyone can claim the step.
        if (isHeld) return refused("The step is taken.", { holder: step.holder });
        // A failed step gets past this check, so it can be tried again.
        if (step.status === "passed" || step.status === "skipped") return refused("The step is done.");
        // Running a step that is already running changes nothing. Otherwise a repeated request
        // would reset `looks` and delay the end.
        if (verb === "run" && step.status === "running") return undefined;
        // Counts a new attempt and restarts the count of reads. Only a claim sets a holder and a
        // lease: for "run", the spread value is false and adds nothing.
        Object.assign(step, {
          ...{
            status: "running",
            attempts: step.attempts + 1,
            looks: 0,
            startedAt: this.time(),
            finishedAt: null,
          },
          ...(verb === "claim" && { holder: name, actorName: name, leaseUntil: this.time(this.leaseMs) }),
        });
        return undefined;
      case "heartbeat":
        // Compares the holder but not the lease, so a late heartbeat still works if nobody else
        // has claimed the step.
        if (step.status !== "running" || step.holder !== name)
          return refused("The step is not yours.", step.holder ? { holder: step.holder } : {});
        step.leaseUntil = this.time(this.leaseMs);
        return undefined;
      case "finish":
        // As with the heartbeat, an expired lease is no obstacle while the name still matches.
        if (step.status !== "running" || step.holder !== name)
          return refused("The step is not yours.", step.holder ? { holder: step.holder } : {});
        // A missing status counts as a failure.
        this.end(run, step, body.status ?? "failed", body.output ?? null, { ...body.data });
        return undefined;
      case "skip":
        // "fetch", "stage" and "upload" can't be skipped. For other steps the caller doesn't have
        // to be the holder.
        if (!step.skippable) return refused("The step can't be skipped.");
        step.skipReason = body.reason ?? "";
        this.end(run, step, "skipped", null, {});
        return undefined;
      default:
        return { status: 404, json: { error: "Not found" } };
    }
  }

  /**
   * The common end of finished, skipped and automatic steps. Keeping it in one place ensures that
   * each of them releases the step and updates the run.
   */
  private end(
    run: CloudDeployRun,
    step: CloudDeployStep,
    status: CloudDeployStep["status"],
    output: string | null,
    data: Record<string, unknown>,
  ): void {
    // Clears the holder and the lease, but leaves `actorName`, so the run still shows who did the
    // step.
    Object.assign(step, FREE, { status, output, data, finishedAt: this.time() });
    // Lifts the source's version from the step to the run, where it outlives a later attempt of
    // that step.
    if (typeof data.sourceRef === "string") run.sourceRef = data.sourceRef;
    // A failed step alone leaves the run active, so it can be tried again. Only data marked as
    // final ends the whole run.
    if (data.final === true) run.status = "failed";
    // Skipped steps count as done, so skipping the last open step also completes the run.
    if (run.steps.every((each) => each.status === "passed" || each.status === "skipped"))
      run.status = "succeeded";
  }

  /** Counts that a client has read the run. Ends the cloud's own steps that were read often enough. */
  private looked(run: CloudDeployRun): CloudDeployRun {
    for (const step of run.steps) {
      // Machine and manual steps wait for a person's request, however often the run is read.
      if (step.kind !== "brain" || step.status !== "running") continue;
      step.looks += 1;
      // With `looksToPass` at 2, the first read still shows the step as running, and the second
      // already shows it as passed, because the count happens before the reply is built.
      if (step.looks < this.looksToPass) continue;
      // A run without a domain gets a name from its id, such as `run-1.staging.example`.
      const hostname = run.domain || `${run.id}.staging.example`;
      // From here on, `keep` refuses files for this run, so what went live can't change.
      if (step.key === "go-live") this.sealed.add(run.id);
      // The result that a client finds in the step's `data`. Only these three steps have one, the
      // others pass with an empty object.
      const data =
        step.key === "go-live"
          ? { hostname }
          : step.key === "connect-domain"
            ? { records: { [hostname]: [{ type: "CNAME", name: hostname, value: "sites.kelvaro.example" }] } }
            : step.key === "form-test"
              ? { firstLaunch: true, sent: ["Contact"], byHand: [], code: "4711" }
              : {};
      this.end(run, step, "passed", null, data);
    }
    return run;
  }

  private keep(request: CloudRequest, run: CloudDeployRun, path: string): CloudReply {
    const step = run.steps.find(({ key }) => key === "upload");
    if (run.status !== "active") return { status: 409, json: { error: `The run is ${run.status}.` } };
    // Checked before the holder, because "upload" has usually ended by then. The client learns
    // that the version is sealed, and not just that the step isn't its own.
    if (this.sealed.has(run.id))
      return { status: 409, json: { error: "The version is sealed.", sealed: true } };
    // Files are only accepted while the sender holds a running "upload" step.
    if (step?.status !== "running" || step.holder !== this.nameOf(request))
      return { status: 409, json: { error: "The step is not yours.", holder: step?.holder } };
    // The first file creates the run's map. A second upload to the same path replaces the file.
    const files = this.files.get(run.id) ?? new Map();
    this.files.set(run.id, files);
    files.set(path, { type: request.headers["content-type"] ?? "", bytes: request.bytes });
    return { json: { ok: true } };
  }
}

/**
 * Merged into a step to release it. `Object.assign` only reads from it, so all steps can share
 * this object. It may stand below the class because the methods use it only when they are called.
 */
const FREE = { holder: null, leaseUntil: null };
