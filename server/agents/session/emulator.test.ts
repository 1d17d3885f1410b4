/*
 * Tests how a card's AWS emulator is created, reused, restarted and removed, and which environment
 * and prompt line a session gets from it. Tests that open a sandbox run the real `dockerHost()`
 * against a substitute `docker` and then look at its recorded calls or at the containers left in
 * `docker.json`. The others pass in a host from `scripted`, which makes a chosen Docker command
 * fail or return a given output. The last test needs no Docker: it polls a small local HTTP
 * server.
 */
import { existsSync, readFileSync, symlinkSync } from "node:fs";
import { createServer, type Server } from "node:http";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import {
  fileSandbox,
  git,
  makeRepo,
  openSandbox,
  type Sandbox,
  toolCalls,
} from "../../../test/bench/index.js";
import { type DockerResult, dockerHost, type EmulatorHost } from "./emulator/host.js";
import { type EmulatorStart, ensureCardEmulator } from "./emulator/start.js";
import { prepareAwsEmulator, stopCardEmulator, sweepStaleEmulators } from "./emulator.js";

const HOUR_MS = 3_600_000;

/** Opens a sandbox with a stand-in for Docker. */
const open = () => openSandbox({ apply: true });
const callsOf = (sandbox: Sandbox) => toolCalls(sandbox, "docker").map(({ args }) => args.join(" "));
/**
 * Reads the state that the substitute Docker keeps, so a test can check what is left and not just
 * which commands were run.
 */
const containersOf = (sandbox: Sandbox): string[] =>
  JSON.parse(readFileSync(join(sandbox.root, "docker.json"), "utf8")).containers.map(
    ({ name }: { name: string }) => name,
  );

type Answers = Record<string, Partial<DockerResult> | Partial<DockerResult>[]>;

/**
 * Returns a host that answers each call of Docker by the call's first word, or with success if there is no answer for
 * it. The answers in a list are used one after another. Ports count up from 1001.
 */
function scripted(answers: Answers, calls: string[] = []): EmulatorHost {
  let ports = 1000;
  return {
    ...dockerHost(),
    // The first port is 1001, so a result of 1002 shows that a second one was asked for.
    freePort: async () => ++ports,
    waitReady: async () => true,
    async exec(args) {
      calls.push(args.join(" "));
      // Subcommands share an answer: `network create` and `network rm` both go by `network`.
      const answer = answers[args[0] ?? ""];
      // The defaults come first, so `{ code: 1 }` still has empty texts. Once a list is used up,
      // `shift` returns undefined, which adds nothing, and the call succeeds.
      return { code: 0, stdout: "", stderr: "", ...(Array.isArray(answer) ? answer.shift() : answer) };
    },
  };
}

/**
 * Throws the emulator's own error, so a failed start shows its reason in the test's output.
 */
function portOf(start: EmulatorStart): number {
  if ("error" in start) throw new Error(start.error);
  return start.port;
}

describe("a card's emulator", () => {
  it("is created once, reused, and started again after a stop", async () => {
    const sandbox = open();
    // The second call comes before the first has finished, so it must get the same pending start.
    // Two separate starts would each remove and create the same container.
    const [first, second] = await Promise.all([ensureCardEmulator("c1"), ensureCardEmulator("c1")]);
    expect(first).toEqual(second);
    const port = portOf(first);
    expect(first).toEqual({ port, endpoint: `http://localhost:${port}`, container: "pn-aws-c1" });
    const runs = callsOf(sandbox).filter((call) => call.startsWith("run "));
    expect(runs).toEqual([
      "run -d --name pn-aws-c1 --network pn-aws-c1 " +
        `-p 127.0.0.1:${port}:4566 -v /var/run/docker.sock:/var/run/docker.sock ` +
        "--label voxbury.aws.card=c1 --label voxbury.aws.role=emulator " +
        `--label voxbury.aws.owner=${dockerHost().owner} ` +
        `-e FLOCI_BASE_URL=http://localhost:${port} -e FLOCI_DOCKER_RESOURCE_NAMESPACE=pn-c1 ` +
        "-e FLOCI_DOCKER_EXTRA_LABELS_0__KEY=voxbury.aws.card -e FLOCI_DOCKER_EXTRA_LABELS_0__VALUE=c1 " +
        "-e FLOCI_DOCKER_EXTRA_LABELS_1__KEY=voxbury.aws.owner " +
        `-e FLOCI_DOCKER_EXTRA_LABELS_1__VALUE=${dockerHost().owner} floci/floci:2.6.0`,
    ]);

    // The first start is no longer pending, so this one has to find the container and its port
    // through Docker.
    expect(await ensureCardEmulator("c1")).toEqual(first);
    // Stopping keeps the container. The next call must start it again with its old port, which is
    // why there is still only one `run` at the end.
    await dockerHost().exec(["stop", "pn-aws-c1"], 60_000);
    expect(await ensureCardEmulator("c1")).toEqual(first);
    expect(callsOf(sandbox).filter((call) => call.startsWith("run "))).toHaveLength(1);
  });

  it("is removed with everything that it created", async () => {
    const sandbox = open();
    const { exec } = dockerHost();
    // The names "function" and "data" don't mention the card, so only this label connects them to
    // it.
    const card = ["--label", "voxbury.aws.card=c1"];
    await exec(["network", "create", ...card, "pn-aws-c1"], 60_000);
    await exec(["run", "-d", "--name", "function", ...card, "python"], 60_000);
    await exec(["volume", "create", ...card, "data"], 60_000);
    await stopCardEmulator("c1");
    const left = JSON.parse(readFileSync(join(sandbox.root, "docker.json"), "utf8"));
    expect([left.containers, left.volumes, left.networks]).toEqual([[], [], []]);
  });

  // The start code recognises a taken port by this text, not by the exit code.
  const inUse = { code: 125, stderr: "Bind for 127.0.0.1 failed: port is already allocated\n" };
  const isRunning = { stdout: "pn-aws-c1\n" };

  // In each row, the commands without an answer succeed, so the start gets exactly as far as the
  // row intends. For example, "none" isn't a number, so the running container is replaced by one
  // on the first free port, 1001. With `[inUse, {}]`, the first `run` fails on 1001 and the second
  // succeeds on 1002.
  it.each<[string, Answers, object]>([
    ["no Docker", { version: { code: 1 } }, { error: "Docker is not running or not installed" }],
    ["no list", { ps: { code: 1, stderr: "no\n" } }, { error: "Could not list containers: no" }],
    [
      "no image",
      { image: { code: 1 }, pull: { code: 1, stderr: "offline\n" } },
      { error: "Could not pull floci/floci:2.6.0: offline" },
    ],
    [
      "no network",
      { network: { code: 1, stderr: "no addresses left" } },
      { error: "Could not create network pn-aws-c1: no addresses left" },
    ],
    ["a network from before", { network: { code: 1, stderr: "it already exists" } }, { port: 1001 }],
    [
      "no port of a running one",
      { ps: isRunning, port: { code: 1, stderr: "gone\n" } },
      { error: "Could not read the port of pn-aws-c1: gone" },
    ],
    ["a port that is none, so it is made again", { ps: isRunning, port: { stdout: "none" } }, { port: 1001 }],
    ["a port that was taken meanwhile, so it gets another", { run: [inUse, {}] }, { port: 1002 }],
    [
      "two ports that were taken",
      { run: [inUse, inUse] },
      { error: `Could not start pn-aws-c1: ${inUse.stderr.trim()}` },
    ],
  ])("returns a port or the reason for failing: %s", async (_, answers, expected) => {
    // Compares just the fields that a row names, so a row can give the port without the endpoint
    // and the container.
    expect(await ensureCardEmulator("c1", scripted(answers))).toMatchObject(expected);
  });

  it("is removed if it doesn't become ready", async () => {
    const calls: string[] = [];
    const host = scripted({}, calls);
    const late = { ...host, waitReady: async () => false };
    expect(await ensureCardEmulator("c1", late)).toEqual({
      error: "pn-aws-c1 was not ready within 30s",
    });
    // The same command also runs before the container is created, so only its place as the last
    // call proves the cleanup.
    expect(calls.at(-1)).toBe("rm -f -v pn-aws-c1");
  });
});

it("reports what it can't remove, and continues", async () => {
  const calls: string[] = [];
  const answers = { ps: { stdout: "a\nb\n" }, rm: { code: 1, stderr: "busy" }, volume: { stdout: "v\n" } };
  await stopCardEmulator("c1", scripted(answers, calls));
  // Containers go first, because Docker doesn't remove a volume or network that a container still
  // uses. The failed `rm` must not keep the other two from being tried.
  expect(calls.filter((call) => call.includes("rm"))).toEqual([
    "rm -f -v a b",
    "volume rm -f v",
    "network rm pn-aws-c1",
  ]);
});

it("only removes emulators that are old, have no session and belong to this data directory", async () => {
  const sandbox = open();
  const { exec, owner } = dockerHost();
  // "active" and "foreign" each differ from "gone" in one respect: the first has a session, the
  // second has another owner.
  for (const [cardId, label] of Object.entries({ gone: owner, active: owner, foreign: "another" })) {
    const labels = ["--label", `voxbury.aws.card=${cardId}`, "--label", `voxbury.aws.owner=${label}`];
    await exec(["run", "-d", "--name", cardId, ...labels, "image"], 60_000);
  }
  // The containers were created just now, so moving the clock ahead makes them older: five minutes
  // are too few, an hour is enough.
  expect(await sweepStaleEmulators(["active"], dockerHost(), Date.now() + HOUR_MS / 12)).toEqual([]);
  expect(await sweepStaleEmulators(["active"], dockerHost(), Date.now() + HOUR_MS)).toEqual(["gone"]);
  expect(containersOf(sandbox)).toEqual(["active", "foreign"]);
});

// The clock stands at 10:00 UTC. 10:50 +0100 and 06:50 -0300 are both 09:50 UTC, so they are ten
// minutes old and stale, while 09:55 is only five minutes old. A time that can't be read must not
// lead to a removal.
it.each([
  ["2026-03-01 09:30:00 +0000 UTC", true],
  ["2026-03-01 10:50:00 +0100 CET", true],
  ["2026-03-01 06:50:00 -0300 -03", true],
  ["2026-03-01 09:55:00 +0000 UTC", false],
  ["yesterday", false],
])("goes by the age of a card's newest container: %s", async (createdAt, isStale) => {
  // The card's first container is a month old, so the result depends on the second one alone.
  const stdout = `c1\t2026-02-01 00:00:00 +0000 UTC\nc1\t${createdAt}\n`;
  const now = Date.parse("2026-03-01T10:00:00Z");
  expect(await sweepStaleEmulators([], scripted({ ps: { stdout } }), now)).toEqual(isStale ? ["c1"] : []);
});

describe("the environment of a session", () => {
  const others = { PATH: "/bin", AWS_REGION: "eu" };
  // The profile has to be dropped by its name, and the endpoint for S3 by its prefix.
  const spawnEnv = { ...others, AWS_PROFILE: "prod", AWS_ENDPOINT_URL_S3: "https://s3.test" };
  const request = {
    enabled: true,
    cardId: "c1",
    workspacePath: fileSandbox().tmpDir,
    spawnEnv,
    host: scripted({}),
  };
  const bedrock = { ...spawnEnv, CLAUDE_CODE_USE_BEDROCK: "1" };
  const withoutDocker = scripted({ version: { code: 1 } });
  const reason = "Local AWS emulator: not available for this card (Docker is not running or not installed).";
  const warning = "Do not run AWS commands against a real account to replace it.";

  it("points to the emulator, or nowhere if there is none", async () => {
    const started = await prepareAwsEmulator(request);
    const url = started.env.AWS_ENDPOINT_URL;
    expect(url).toMatch(/^http:\/\/localhost:\d+$/);
    const credentials = { AWS_ACCESS_KEY_ID: "test", AWS_SECRET_ACCESS_KEY: "test" };
    const region = { AWS_REGION: "us-east-1", AWS_DEFAULT_REGION: "us-east-1" };
    // `others` comes first, so its region "eu" must have been replaced. A leftover profile or S3
    // endpoint would make this comparison fail.
    expect(started.env).toEqual({ ...others, AWS_ENDPOINT_URL: url, ...credentials, ...region });
    expect(started.promptLine).toContain(
      `for this card: ${url}. AWS_ENDPOINT_URL and test credentials are set`,
    );

    const failed = await prepareAwsEmulator({ ...request, host: withoutDocker });
    // Everything but the endpoint is the same as with an emulator, so commands fail to connect
    // instead of falling back to the user's own profile.
    expect(failed.env).toEqual({ ...started.env, AWS_ENDPOINT_URL: "http://127.0.0.1:1" });
    expect(failed.promptLine).toBe(
      `${reason} AWS_ENDPOINT_URL points at a closed port, so AWS commands fail. ${warning}`,
    );
  });

  it("stays unchanged without an emulator, or for an agent that works through AWS itself", async () => {
    expect(await prepareAwsEmulator({ ...request, enabled: false })).toEqual({
      env: spawnEnv,
      promptLine: null,
    });
    // The line doesn't mention a closed port here, because the agent's variables stay as they
    // were.
    expect(await prepareAwsEmulator({ ...request, spawnEnv: bedrock, host: withoutDocker })).toEqual({
      env: bedrock,
      promptLine: `${reason} ${warning}`,
    });
  });

  it("is written to a file hidden from git if the agent needs its own variables", async () => {
    const repo = await makeRepo();
    const { env, promptLine } = await prepareAwsEmulator({
      ...request,
      spawnEnv: bedrock,
      workspacePath: repo,
    });
    expect(env).toEqual(bedrock);
    expect(promptLine).toContain("run: set -a; . ./.aws-emulator.env; set +a.");
    // The last group stands for the secret key and the two regions. Its values may contain a
    // hyphen, as in "us-east-1".
    expect(readFileSync(join(repo, ".aws-emulator.env"), "utf8")).toMatch(
      /^AWS_ENDPOINT_URL=http:\/\/localhost:\d+\nAWS_ACCESS_KEY_ID=test\n(\w+=[\w-]+\n){3}$/,
    );
    // An empty status means that git doesn't even list the file as untracked.
    expect(await git(repo, "status", "--porcelain")).toBe("");
  });

  it("is not written through a link in the repository", async () => {
    const { home } = fileSandbox();
    const workspacePath = await makeRepo();
    // The target doesn't exist yet, so writing through the link would create it, and the last
    // check would notice.
    symlinkSync(join(home, "stolen"), join(workspacePath, ".aws-emulator.env"));
    const { promptLine } = await prepareAwsEmulator({ ...request, spawnEnv: bedrock, workspacePath });
    expect(promptLine).toMatch(/^Local AWS emulator: not available for this card \(.+\)\. Do not run AWS/);
    expect(existsSync(join(home, "stolen"))).toBe(false);
  });
});

it("waits until an address answers with 200", async () => {
  let requests = 0;
  // Answers 503 twice and then 200, so exactly three requests show that polling goes on after an
  // error status and ends at the first 200.
  const server: Server = createServer((_, response) => {
    requests += 1;
    response.writeHead(requests < 3 ? 503 : 200).end("{}");
  });
  const port = await dockerHost().freePort();
  const url = `http://localhost:${port}/`;
  // Nothing listens on the port yet, so this has to give up after 300 ms. It also leaves the count
  // of requests at 0.
  expect(await dockerHost().waitReady(url, 300)).toBe(false);
  await new Promise<void>((resolve) => server.listen(port, "127.0.0.1", resolve));
  try {
    expect(await dockerHost().waitReady(url, 60_000)).toBe(true);
    expect(requests).toBe(3);
  } finally {
    // `fetch` may keep its connections open for reuse, which could delay the closing of the
    // server.
    server.closeAllConnections();
    server.close();
  }
});
