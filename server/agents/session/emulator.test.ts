import { mkdirSync, readFileSync, symlinkSync } from "node:fs";
import { createServer, type Server } from "node:http";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { answerTool, git, makeRepo, openPlace, type Place, toolCalls } from "../../../test/bench/index.js";
import { dockerHost } from "./emulator/host.js";
import {
  type EmulatorHost,
  type EmulatorStart,
  ensureCardEmulator,
  prepareAwsEmulator,
  stopCardEmulator,
  sweepStaleEmulators,
} from "./emulator.js";

const HOUR_MS = 3_600_000;

/** Docker as the place's stand-in plays it. */
const open = () => openPlace({ apply: true });
const callsOf = (place: Place) => toolCalls(place, "docker").map(({ args }) => args.join(" "));
const containersOf = (place: Place): { name: string; running: boolean }[] =>
  JSON.parse(readFileSync(join(place.root, "docker.json"), "utf8")).containers;

function portOf(start: EmulatorStart): number {
  if ("error" in start) throw new Error(start.error);
  return start.port;
}

describe("a card's emulator", () => {
  it("is made once, reused, woken, and removed with all that it made", async () => {
    const place = open();
    const [first, second] = await Promise.all([ensureCardEmulator("c1"), ensureCardEmulator("c1")]);
    expect(first).toEqual(second);
    const port = portOf(first);
    expect(first).toEqual({ port, endpoint: `http://localhost:${port}`, container: "plenara-aws-c1" });
    const runs = callsOf(place).filter((call) => call.startsWith("run "));
    expect(runs).toEqual([
      "run -d --name plenara-aws-c1 --network plenara-aws-c1 " +
        `-p 127.0.0.1:${port}:4566 -v /var/run/docker.sock:/var/run/docker.sock ` +
        "--label voxbury.aws.card=c1 --label voxbury.aws.role=emulator " +
        `--label voxbury.aws.owner=${dockerHost().owner} ` +
        `-e FLOCI_BASE_URL=http://localhost:${port} -e FLOCI_DOCKER_RESOURCE_NAMESPACE=plenara-c1 ` +
        "-e FLOCI_DOCKER_EXTRA_LABELS_0__KEY=voxbury.aws.card -e FLOCI_DOCKER_EXTRA_LABELS_0__VALUE=c1 " +
        "-e FLOCI_DOCKER_EXTRA_LABELS_1__KEY=voxbury.aws.owner " +
        `-e FLOCI_DOCKER_EXTRA_LABELS_1__VALUE=${dockerHost().owner} floci/floci:2.6.0`,
    ]);

    expect(await ensureCardEmulator("c1")).toEqual(first);
    await dockerHost().exec(["stop", "plenara-aws-c1"], 5_000);
    expect(await ensureCardEmulator("c1")).toEqual(first);
    expect(callsOf(place).filter((call) => call.startsWith("run "))).toHaveLength(1);

    const card = ["--label", "voxbury.aws.card=c1"];
    await dockerHost().exec(["run", "-d", "--name", "function", ...card, "python"], 5_000);
    await dockerHost().exec(["volume", "create", ...card, "data"], 5_000);
    await stopCardEmulator("c1");
    const left = JSON.parse(readFileSync(join(place.root, "docker.json"), "utf8"));
    expect([left.containers, left.volumes, left.networks]).toEqual([[], [], []]);
  });

  it("takes another port when its own was taken meanwhile", async () => {
    const place = open();
    const inUse = "Bind for 127.0.0.1 failed: port is already allocated";
    answerTool(place, { tool: "docker", args: ["run"], exit: 125, stderr: inUse, times: 1 });
    expect(await ensureCardEmulator("c1")).toHaveProperty("port");
    answerTool(place, { tool: "docker", args: ["run"], exit: 125, stderr: inUse });
    expect(await ensureCardEmulator("c2")).toEqual({ error: `Could not start plenara-aws-c2: ${inUse}` });
    expect(callsOf(place).filter((call) => call.startsWith("run "))).toHaveLength(4);
  });

  it.each<[string, Parameters<typeof answerTool>[1], object]>([
    ["no Docker", { tool: "docker", exit: 1 }, { error: "Docker is not running or not installed" }],
    [
      "no list",
      { tool: "docker", args: ["ps"], exit: 1, stderr: "denied\n" },
      { error: "Could not list containers: denied" },
    ],
    [
      "no image",
      { tool: "docker", args: ["pull"], exit: 1, stderr: "no network\n" },
      { error: "Could not pull floci/floci:2.6.0: no network" },
    ],
    [
      "no port of a running one",
      { tool: "docker", args: ["port"], exit: 1, stderr: "gone\n" },
      { error: "Could not read the port of plenara-aws-c1: gone" },
    ],
    [
      "a port that is none, so it is made again",
      { tool: "docker", args: ["port"], stdout: "none\n" },
      { port: expect.any(Number) },
    ],
  ])("answers with its reason: %s", async (name, answer, expected) => {
    const place = open();
    if (name.includes("port")) await ensureCardEmulator("c1");
    answerTool(place, answer);
    expect(await ensureCardEmulator("c1")).toMatchObject(expected);
  });

  it("is taken away again when it does not get ready", async () => {
    const place = open();
    const host: EmulatorHost = { ...dockerHost(), waitReady: async () => false };
    expect(await ensureCardEmulator("c1", host)).toEqual({
      error: "plenara-aws-c1 was not ready within 30s",
    });
    expect(containersOf(place)).toEqual([]);
  });
});

it("sweeps only what is old, without a session and of this data directory", async () => {
  const place = open();
  const foreign: EmulatorHost = { ...dockerHost(), owner: "another" };
  await ensureCardEmulator("gone");
  await ensureCardEmulator("active");
  await ensureCardEmulator("foreign", foreign);
  expect(await sweepStaleEmulators(["active"], dockerHost(), Date.now() + HOUR_MS / 12)).toEqual([]);
  expect(await sweepStaleEmulators(["active"], dockerHost(), Date.now() + HOUR_MS)).toEqual(["gone"]);
  expect(containersOf(place).map(({ name }) => name)).toEqual(["plenara-aws-active", "plenara-aws-foreign"]);
});

it.each([
  ["2026-03-01 09:30:00 +0000 UTC", 30],
  ["2026-03-01 10:50:00 +0100 CET", 10],
  ["2026-03-01 06:50:00 -0300 -03", 10],
  ["2026-03-01 09:55:00 +0000 UTC", null],
  ["yesterday", null],
])("reads the age from %s", async (createdAt, minutes) => {
  const host: EmulatorHost = {
    ...dockerHost(),
    exec: async (args) => ({
      code: 0,
      stdout: args.includes("-a") ? `c1\t2026-02-01 00:00:00 +0000 UTC\nc1\t${createdAt}\n` : "",
      stderr: "",
    }),
  };
  const stopped = await sweepStaleEmulators([], host, Date.parse("2026-03-01T10:00:00Z"));
  expect(stopped).toEqual(minutes === null ? [] : ["c1"]);
});

describe("the environment of a session", () => {
  const spawnEnv = {
    PATH: "/bin",
    AWS_PROFILE: "prod",
    AWS_ENDPOINT_URL_S3: "https://s3.test",
    AWS_REGION: "eu",
  };
  const prepare = (place: Place, workspacePath: string, more = {}) =>
    prepareAwsEmulator({ enabled: true, cardId: "c1", workspacePath, spawnEnv: { ...spawnEnv, ...more } });

  it("stays as it is without an emulator", async () => {
    const request = { enabled: false, cardId: "c1", workspacePath: "/", spawnEnv };
    expect(await prepareAwsEmulator(request)).toEqual({ env: spawnEnv, promptLine: null });
  });

  it("leads to the emulator, and nowhere when there is none", async () => {
    const place = open();
    const started = await prepare(place, place.tmpDir);
    const url = started.env.AWS_ENDPOINT_URL;
    expect(url).toMatch(/^http:\/\/localhost:\d+$/);
    const credentials = { AWS_ACCESS_KEY_ID: "test", AWS_SECRET_ACCESS_KEY: "test" };
    const region = { AWS_REGION: "us-east-1", AWS_DEFAULT_REGION: "us-east-1" };
    expect(started.env).toEqual({ PATH: "/bin", AWS_ENDPOINT_URL: url, ...credentials, ...region });
    expect(started.promptLine).toContain(
      `for this card: ${url}. AWS_ENDPOINT_URL and test credentials are set`,
    );

    answerTool(place, { tool: "docker", exit: 1 });
    const failed = await prepare(place, place.tmpDir);
    expect(failed.env).toEqual({ ...started.env, AWS_ENDPOINT_URL: "http://127.0.0.1:1" });
    expect(failed.promptLine).toBe(
      "Local AWS emulator: not available for this card (Docker is not running or not installed). AWS_ENDPOINT_URL points at a closed port, so AWS commands fail. Do not run AWS commands against a real account to replace it.",
    );
  });

  it("is left to an agent that works through AWS itself, which gets a file that git does not see", async () => {
    const place = open();
    const repo = await makeRepo({ place });
    const bedrock = { CLAUDE_CODE_USE_BEDROCK: "1" };
    const { env, promptLine } = await prepare(place, repo, bedrock);
    expect(env).toEqual({ ...spawnEnv, ...bedrock });
    expect(promptLine).toContain("run: set -a; . ./.aws-emulator.env; set +a.");
    expect(readFileSync(join(repo, ".aws-emulator.env"), "utf8")).toMatch(
      /^AWS_ENDPOINT_URL=http:\/\/localhost:\d+\nAWS_ACCESS_KEY_ID=test\n(\w+=[\w-]+\n){3}$/,
    );
    expect(await git(repo, "status", "--porcelain")).toBe("");

    const trap = join(place.tmpDir, "trap");
    mkdirSync(trap);
    symlinkSync(join(place.home, ".profile"), join(trap, ".aws-emulator.env"));
    const before = readFileSync(join(place.home, ".profile"), "utf8");
    expect((await prepare(place, trap, bedrock)).promptLine).toMatch(
      /^Local AWS emulator: not available for this card \(.+\)\. Do not run AWS/,
    );
    expect(readFileSync(join(place.home, ".profile"), "utf8")).toBe(before);
  });
});

it("waits for an address until it answers with 200", async () => {
  let requests = 0;
  const server: Server = createServer((_, response) => {
    requests += 1;
    response.writeHead(requests < 3 ? 503 : 200).end("{}");
  });
  const port = await dockerHost().freePort();
  const url = `http://localhost:${port}/`;
  expect(await dockerHost().waitReady(url, 300)).toBe(false);
  await new Promise<void>((resolve) => server.listen(port, "127.0.0.1", resolve));
  try {
    expect(await dockerHost().waitReady(url, 5_000)).toBe(true);
    expect(requests).toBe(3);
  } finally {
    server.closeAllConnections();
    server.close();
  }
});
