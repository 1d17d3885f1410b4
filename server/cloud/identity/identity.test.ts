import { chmodSync, mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it, onTestFinished } from "vitest";
import { type AppConfig, appConfigSchema } from "../../../common/records/config.js";
import { defaultConfig } from "../../../common/records/default-config.js";
import { mayCarryToken } from "../../../common/token-address.js";
import {
  type IdentityService,
  openIdentityService,
  openSandbox,
  openTeamCloud,
  type Sandbox,
  type TeamCloud,
} from "../../../test/bench/index.js";
import { getConfig } from "../../api/machine/config/procedures.js";
import { NOTHING } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import { forgetTokenOutcomes } from "../../store/cloud/token-outcome.js";
import { forgetWorkspaceClaim } from "../../store/cloud/workspace-claim.js";
import { loadConfig } from "../../store/config.js";
import { getConfigPath } from "../../store/paths.js";
import type { SecretItems } from "../../store/tokens/keychain.js";
import { initMintedTokens, setMintedToken } from "../../store/tokens/minted-tokens.js";
import { keychainSecretBox } from "../../store/tokens/secret-box.js";
import { isSecretConfigKey } from "../../store/tokens/secret-keys.js";
import { claimDeviceCredentials } from "./claim-credentials.js";
import { deviceText, getDeviceId } from "./device.js";
import { buildKeysExport, checkExportDir, writeKeysExport } from "./keys-export.js";
import { parseSignInCallback, startLoopbackServer } from "./loopback-server.js";
import { sessionSwitcher } from "./organization-switcher.js";
import { loadSession, saveSession } from "./session-file.js";

/**
 * Replaced before each test, so the helpers below read these variables when they are called and
 * must not be called while the tests are being collected.
 */
let sandbox: Sandbox;
let cloud: TeamCloud;
let identity: IdentityService;
let log: string[];

beforeEach(async () => {
  sandbox = openSandbox({ apply: true });
  cloud = await openTeamCloud();
  identity = await openIdentityService(cloud);
  log = [];
});

/**
 * Keeps its items in memory. Each call starts empty, so a test that configures again begins
 * without stored tokens.
 */
function keychain(): SecretItems {
  const items = new Map<string, string>();
  return {
    available: () => true,
    read: async (name) => items.get(name) ?? null,
    write: async (name, value) => void items.set(name, value),
    remove: async (name) => void items.delete(name),
  };
}

/**
 * Writes the file before the token store starts, because the store is given that file's path. The
 * returned object is a separate copy: what a claim saves shows up through `loadConfig`, not in
 * this object.
 */
async function configure(fields: Partial<AppConfig> = {}): Promise<AppConfig> {
  const config = { ...defaultConfig(), marrowbyBaseUrl: identity.url, ...fields };
  writeFileSync(getConfigPath(), JSON.stringify(config));
  await initMintedTokens({ items: keychain(), configPath: getConfigPath(), log: (line) => log.push(line) });
  return config;
}

const settings = () => ({ baseUrl: identity.url, clientId: "client" });
/**
 * Keeps held tokens by default, as the claim at the server's start does.
 */
const claim = (onlyMissing = true) =>
  claimDeviceCredentials(settings(), "access-token", (line) => log.push(line), { onlyMissing });
/**
 * Counts from the start of the test, so a later expectation includes the earlier requests.
 */
const asked = () => identity.requestsTo("POST /api/provisioned-credentials").length;

describe("claiming credentials", () => {
  const held = (enabled: boolean) => ({
    cloud: { enabled, workersUrl: cloud.url, mcpTransport: "http" as const },
  });

  it("keeps a token that its cloud accepts, and replaces a refused one", async () => {
    await configure(held(true));
    await setMintedToken("brain", cloud.token);
    expect([await claim(), asked()]).toEqual(["held", 0]);
    // The cloud now refuses the token that this machine still holds, so the next claim asks for a
    // new one.
    cloud.tokens.clear();
    expect([await claim(), asked()]).toEqual(["claimed", 1]);
  });

  // There is an address but no token, so the claim gets past the check for a held token and must
  // stop at the switched-off cloud, before any request.
  it("doesn't enable a cloud that the user has switched off", async () => {
    await configure(held(false));
    expect([await claim(), asked()]).toEqual(["unclaimed", 0]);
    expect((await loadConfig()).cloud?.enabled).toBe(false);
  });

  it("gets a working token if two processes claim at once", async () => {
    await configure();
    // Either claim may get the lock first, hence the sorting. The other one then finds the saved
    // token and address.
    expect((await Promise.all([claim(), claim()])).sort()).toEqual(["claimed", "held"]);
    // Comparing with the stored id as well shows that neither call made up an id that was not
    // saved.
    expect(await Promise.all([getDeviceId(), getDeviceId()])).toEqual(
      Array(2).fill((await loadConfig()).cloud?.deviceId),
    );
  });

  // Only the address for tickets is insecure here. The brain claim takes its address from
  // `settings()`, and the ticket claim runs after it, so the complaint is the last line of the
  // log.
  it("sends the sign-in only over secure connections", async () => {
    await configure({ marrowbyBaseUrl: "http://tickets.example.test" });
    await claim();
    expect(log.at(-1)).toContain("http://tickets.example.test is not an https address");
    expect([
      mayCarryToken("https://a.test"),
      mayCarryToken("http://127.0.0.1:1"),
      mayCarryToken("x"),
    ]).toEqual([true, true, false]);
  });
});

// Each case brings about a situation and names only the fields it cares about, since the
// comparison ignores the others.
it.each<[string, () => Promise<unknown>, object]>([
  [
    "that its cloud refuses",
    async () => {
      // Storing the token isn't enough to show it as refused. A request has to fail first, because
      // the outcome of that request is what the settings show.
      await setMintedToken("brain", "old");
      const asked = askCloud({ workersUrl: cloud.url, apiToken: "old" }, "/api/whoami", NOTHING);
      await expect(asked).rejects.toThrow("Voxbury doesn't accept this computer's token.");
    },
    { state: "refused", refusal: null },
  ],
  [
    "that Quellan doesn't give yet",
    async () => {
      identity.refuseWith = "brain_building";
      await claim();
    },
    { state: "missing", refusal: "Not yet." },
  ],
  ["that nobody could be asked for", () => identity.close().then(() => claim()), { refusal: null }],
  [
    "that has come since",
    async () => {
      // The first claim leaves a refusal behind. The second must replace the state and also clear
      // that refusal.
      identity.refuseWith = "brain_building";
      await claim();
      identity.refuseWith = null;
      await claim();
    },
    { state: "held", refusal: null },
  ],
])("shows the state of a token %s", async (_, happen, expected) => {
  // These outcomes live outside the sandbox, so without the two calls a refusal from one case
  // would show up in the next.
  forgetWorkspaceClaim();
  forgetTokenOutcomes();
  const config = await configure();
  await happen();
  expect(getConfig({ config }).cloudToken).toMatchObject(expected);
});

it("switches to a client's organization and back", async () => {
  const uuid = "0b7d2e0a-5d5e-4a83-9f3a-111111111111";
  identity.organizations = [{ uuid, name: "Bakery" }];
  const config = await configure();
  const switcher = sessionSwitcher(settings(), async () => ({ accessToken: "access-token" }), config);
  expect(await switcher.use(uuid)).toEqual({ ok: true, active: uuid });
  expect(await switcher.list()).toEqual([{ uuid, name: "Bakery", active: true }]);
  expect((await loadConfig()).clientOrganizations?.[uuid]).toMatchObject({
    name: "Bakery",
    workersUrl: cloud.url,
  });
  // Switching again with a token that the cloud accepts makes no new request, so the count stays
  // at 1. Once the cloud has forgotten its tokens, the same switch asks again and the count
  // becomes 2.
  await switcher.use(uuid);
  expect(asked()).toBe(1);
  cloud.tokens.clear();
  await switcher.use(uuid);
  expect(asked()).toBe(2);
  expect(await switcher.use(null)).toEqual({ ok: true, active: null });
  // The tokens must be cleared too. With a token that still works, the switch would not ask and so
  // would not meet the refusal.
  identity.refuseWith = "brain_suspended";
  cloud.tokens.clear();
  expect(await switcher.use(uuid)).toMatchObject({
    error: expect.stringContaining("Renew on its Billing page"),
  });
});

// The organization in use has to stay visible in three situations: Quellan lists only others,
// there is no session, or Quellan can't be reached. In the first, it comes after the listed ones.
it("lists the organization in use even if Quellan doesn't", async () => {
  const bakery = "0b7d2e0a-5d5e-4a83-9f3a-111111111111";
  const clientOrganizations = { [bakery]: { name: "Bakery", workersUrl: cloud.url } };
  const config = await configure({ clientOrganizations, activeOrganization: bakery });
  const names = async (session: { accessToken: string } | null) =>
    (await sessionSwitcher(settings(), async () => session, config).list()).map(({ name }) => name);
  identity.organizations = [{ uuid: "mill", name: "Mill" }];
  expect(await names({ accessToken: "access-token" })).toEqual(["Mill", "Bakery"]);
  expect(await names(null)).toEqual(["Bakery"]);
  await identity.close();
  expect(await names({ accessToken: "access-token" })).toEqual(["Bakery"]);
});

// The state is compared before anything else is believed. In the second case it is "x" instead of
// "s", so the text "A stranger." from the address must not reach the user.
it.each([
  ["?state=s&error=denied&error_description=No.", { error: "No." }],
  [
    "?state=x&error=denied&error_description=A+stranger.",
    { error: expect.stringContaining("did not match") },
  ],
  ["?state=s", { error: "The sign-in response carried no code." }],
  ["?state=s&code=c", { code: "c" }],
])("reads the callback %s", (query, expected) => {
  expect(parseSignInCallback(`/quellan/callback${query}`, "s")).toEqual(expected);
});

it("ignores other accounts of the machine, and websites that pretend to be the sign-in", async () => {
  // Read at each call, so the test can change the caller from a foreign account to the user's own
  // while the server runs.
  let isOwn = false;
  const callers = { watch: () => undefined, mayCall: async () => isOwn };
  const { redirectUri, result, close } = await startLoopbackServer({ state: "s", callers });
  onTestFinished(close);
  const answer = async (code: string) => (await fetch(`${redirectUri}?state=s&code=${code}`)).status;
  // The state and the form of the request are right here, so only the check of the caller can lead
  // to 403. The refused code must not settle `result`, which later has to be "mine".
  expect(await answer("theirs")).toBe(403);
  isOwn = true;
  // A website has guessed the port, but doesn't know the state.
  expect((await fetch(`${redirectUri}?state=wrong&error=denied`)).status).toBe(400);
  // Works only if the denial with the wrong state has not ended the sign-in.
  expect(await answer("mine")).toBe(200);
  expect(await result).toEqual({ code: "mine" });
});

describe("the session's file", () => {
  it("is encrypted, and ignored if it was damaged", async () => {
    // Makes a new box for each use, so that nothing remembered inside a box can make the reading
    // succeed.
    const box = () => keychainSecretBox({ env: {}, platform: "linux", account: "ann" });
    const session = { accessToken: "secret", expiresAt: "2027-01-01T00:00:00.000Z" };
    await saveSession(sandbox.dataDir, box(), session);
    expect(await loadSession(sandbox.dataDir, box())).toEqual(session);
    const file = join(sandbox.dataDir, "quellan-session.bin");
    const bytes = readFileSync(file);
    // Changes a single bit. The damaged file must count as no session instead of making the caller
    // fail.
    bytes[40] = (bytes[40] ?? 0) ^ 1;
    writeFileSync(file, bytes);
    expect(await loadSession(sandbox.dataDir, box())).toBeNull();
  });

  it("is encrypted with a key of the Windows account, and gets a new key if that can't be read", async () => {
    // Inverting all bits twice restores them (0x41 becomes 0xbe and then 0x41 again), so one fake
    // command can both protect and unprotect the key.
    const flip = (text: string) => Buffer.from(text, "base64").map((byte) => byte ^ 0xff);
    let isLost = false;
    const run = async (_: string, args: readonly string[], input = "") => {
      // Only unprotecting fails while the key is lost. Protecting still works, so a new key can be
      // stored.
      const code = isLost && args.join().includes("::Unprotect") ? 44 : 0;
      const stdout = Buffer.from(flip(input)).toString("base64");
      return { code, stdout, stderr: "", timedOut: false, truncated: false };
    };
    const box = () => keychainSecretBox({ env: {}, platform: "win32", run });
    await saveSession(sandbox.dataDir, box(), { accessToken: "one" });
    expect(await loadSession(sandbox.dataDir, box())).toEqual({ accessToken: "one" });
    isLost = true;
    expect(await loadSession(sandbox.dataDir, box())).toBeNull();
    // The old key can't be read at this point, so saving has to create another one. Reading works
    // again once unprotecting does, and must then find the new session.
    await saveSession(sandbox.dataDir, box(), { accessToken: "two" });
    isLost = false;
    expect(await loadSession(sandbox.dataDir, box())).toEqual({ accessToken: "two" });
  });

  it("creates no key if it only reads", async () => {
    const calls: string[] = [];
    const run = async (_: string, [verb = ""]: readonly string[]) => {
      calls.push(verb);
      // Each command fails without output, as if no key were stored.
      return { code: 1, stdout: "", stderr: "", timedOut: false, truncated: false };
    };
    const box = keychainSecretBox({ env: {}, platform: "linux", run });
    await expect(box.decrypt(Buffer.from("plk1".padEnd(60)))).rejects.toThrow("no key");
    // The list holds the first argument of each command. Another entry after these two would mean
    // that reading had tried to store a key.
    expect(calls).toEqual(["lookup", "search"]);
  });
});

describe("exported keys", () => {
  it("contain their values only on request, and never this machine's own tokens", () => {
    // The second key consists of spaces, so it counts as not set and must be missing from the
    // export.
    const config = { ...defaultConfig(), teamworkApiKey: "tw-secret", clockifyApiKey: "  " };
    const document = (redacted: boolean) =>
      buildKeysExport(config, { brainToken: "brain", redacted, now: new Date(0) });
    // The token of this machine is listed even in the export with values, but its own value is
    // left out.
    expect(document(false).keys.map(({ path, value }) => [path, value])).toEqual([
      ["teamworkApiKey", "tw-secret"],
      ["cloud.apiToken", undefined],
    ]);
    expect(JSON.stringify(document(true))).not.toContain("tw-secret");
    // The fingerprint is made from the value before it is decided whether to include it, so both
    // kinds of export can be compared.
    expect(document(true).keys[0]?.fingerprint).toBe(document(false).keys[0]?.fingerprint);
  });

  it("include each secret of the settings, but no token of this machine", () => {
    // Goes through the top-level fields of the schema, so a secret setting added there fails this
    // test until the export knows it. The token left out here belongs to this machine.
    const { marrowbyIssuedToken: _, ...settings } = appConfigSchema.shape;
    const names = Object.keys(settings).filter(isSecretConfigKey);
    const config = { ...defaultConfig(), ...Object.fromEntries(names.map((name) => [name, "a secret"])) };
    // With an empty brain token, the export has no entry for the Worker token, which is not among
    // the names.
    const { keys } = buildKeysExport(config, { brainToken: "", redacted: true, now: new Date(0) });
    expect(keys.map(({ path }) => path).sort()).toEqual(names.sort());
  });

  it("are only written to folders where nobody else can replace them", async () => {
    const [open, shared] = [join(sandbox.root, "open"), join(sandbox.root, "shared")];
    for (const dir of [open, shared]) mkdirSync(dir);
    // Sets the modes separately, because the process's umask would remove bits from a mode given
    // to `mkdirSync`.
    chmodSync(open, 0o777);
    chmodSync(shared, 0o1777);
    expect(await checkExportDir(open)).toMatchObject({ refuse: expect.stringContaining("(mode 777)") });
    const file = join(shared, "keys.json");
    // The file already exists and others can read it. Writing the keys must not keep that mode.
    writeFileSync(file, "readable", { mode: 0o644 });
    const document = buildKeysExport(defaultConfig(), { brainToken: "x", redacted: false, now: new Date() });
    expect(await writeKeysExport(document, file)).toEqual({ ok: true, destination: file });
    expect(statSync(file).mode & 0o777).toBe(0o600);
  });
});

it("gives a device a short name", () => {
  // Of the 70 letters, 50 remain: 50 + 1 space + 8 characters of the id = 59.
  const text = deviceText("12345678-0000", "h".repeat(70));
  expect([text.length, text.slice(-9)]).toEqual([59, " 12345678"]);
});
