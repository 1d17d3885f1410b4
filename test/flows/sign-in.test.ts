/*
 * Runs the command-line program in a sandbox against local services and plays the part of the
 * browser during a sign-in. Each test gets a new sandbox, cloud and identity service, and sets how
 * the service should answer before it signs in. The tests then check the program's output, the
 * files it wrote and the tools it called.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { connect } from "node:net";
import { join } from "node:path";
import { beforeEach, expect, it, onTestFinished } from "vitest";
import {
  type IdentityService,
  openIdentityService,
  openSandbox,
  openTeamCloud,
  runProgram,
  type Sandbox,
  startProgram,
  type TeamCloud,
  toolCalls,
} from "../bench/index.js";

let sandbox: Sandbox;
let cloud: TeamCloud;
let identity: IdentityService;
let env: Record<string, string>;

beforeEach(async () => {
  sandbox = openSandbox();
  cloud = await openTeamCloud();
  identity = await openIdentityService(cloud);
  env = { PLENARA_KEYCHAIN: "on", QUELLAN_BASE_URL: identity.url, QUELLAN_CLIENT_ID: "client" };
  // The identity service has to run first, as its address goes into the file. Other settings that
  // are already there are kept.
  writeFileSync(
    join(sandbox.dataDir, "config.json"),
    JSON.stringify({ ...readConfig(), marrowbyBaseUrl: identity.url }),
  );
});

function readConfig() {
  try {
    return JSON.parse(readFileSync(join(sandbox.dataDir, "config.json"), "utf8"));
  } catch {
    // These settings are used if the file doesn't exist yet.
    return { defaultAgent: "claude", theme: "dark", port: 0, defaultColumns: [] };
  }
}

/** Signs in like a user. The browser also opens a connection on which it sends nothing. */
async function signIn() {
  // The command is only started here, because it waits for the browser while the lines below do
  // the browser's part.
  const command = startProgram(sandbox, ["quellan", "login"], { env });
  await expect.poll(() => toolCalls(sandbox, "xdg-open"), { timeout: 30_000 }).toHaveLength(1);
  const url = new URL(toolCalls(sandbox, "xdg-open")[0]?.args[0] ?? "");
  // The address to return to contains the port on which the command listens.
  const back = new URL(url.searchParams.get("redirect_uri") ?? "");
  // Without a handler, an error on this socket, such as a reset when the command ends, would stop
  // the test run.
  const idle = connect(Number(back.port), "127.0.0.1").on("error", () => undefined);
  onTestFinished(() => void idle.destroy());
  const page = await (await fetch(url)).text();
  const from = performance.now();
  // Time counts from the moment the browser has its page until the command ends.
  return { page, ...(await command.ended), tookMs: performance.now() - from };
}

it("signs in through the browser and gives this machine its credentials", async () => {
  const signedIn = await signIn();
  expect(signedIn.page).toContain("You're signed in");
  expect(signedIn).toMatchObject({ code: 0, stderr: "" });
  // A command that waited for the idle connection to close would take longer than this.
  expect(signedIn.tookMs).toBeLessThan(2_000);
  expect(signedIn.stdout).toContain("Signed in. This machine's credentials were claimed");
  const { cloud: section } = readConfig();
  expect(section).toMatchObject({ enabled: true, workersUrl: cloud.url });
  expect(cloud.tokens.has(section.apiToken)).toBe(true);
  const status = await runProgram(sandbox, ["quellan", "status"], { env });
  expect(status.stdout).toMatch(/^Signed in; expires \S+\.\n$/);
  // Latin1 turns each byte into one character, so a token stored as plain text would be found even
  // in a binary file.
  expect(readFileSync(join(sandbox.dataDir, "quellan-session-cli.bin"), "latin1")).not.toContain(
    "access-token",
  );
  await runProgram(sandbox, ["quellan", "logout"], { env });
  expect((await runProgram(sandbox, ["quellan", "status"], { env })).stdout).toContain("Not signed in.");
});

it("stores nothing if the sign-in is refused", async () => {
  identity.consent = "denied";
  const refused = await signIn();
  expect(refused.page).toContain("You said no.");
  expect(refused).toMatchObject({ code: 1, stderr: "You said no.\n" });
  expect(readConfig().cloud?.apiToken).toBeUndefined();
});

it("only reports the sign-in if the team's workspace isn't ready", async () => {
  identity.refuseWith = "brain_building";
  const signedIn = await signIn();
  // The output ends with a line break, hence the empty last part. The line before must not claim
  // any credentials.
  expect(signedIn.stdout.split("\n").slice(-2)).toEqual(["Signed in.", ""]);
  expect(signedIn.stdout).toContain("no brain credential provisioned (Not yet.)");
});

it.each([
  ["a keychain that is switched off", { PLENARA_KEYCHAIN: "off" }, /^Keeping a Quellan session needs/],
  ["a keyring that is locked", {}, /^Could not reach the Secret Service.*locked/],
])("opens no browser with %s", async (_, more, message) => {
  // The entry exists in both cases, but the keychain is locked. The first case also overrides the
  // variable from the setup, since its values are spread last.
  const key = JSON.stringify(["service", "Plenara CLI session key", "account", process.env.USER ?? "root"]);
  writeFileSync(join(sandbox.root, "keychain.json"), JSON.stringify({ locked: true, [key]: "x" }));
  const { code, stderr } = await runProgram(sandbox, ["quellan", "login"], { env: { ...env, ...more } });
  expect([code, stderr]).toEqual([1, expect.stringMatching(message)]);
  expect(toolCalls(sandbox, "xdg-open")).toEqual([]);
});
