import { spawnSync } from "node:child_process";
import { existsSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { answerTool, fileSandbox, toolCalls } from "../../../../test/bench/index.js";
import { makeProject } from "../../../store/board/project.fixture.js";
import { getProjectDir } from "../../../store/paths.js";
import { fetchDopplerSecrets } from "./doppler.js";
import {
  type ProjectSecrets,
  readProjectSecrets,
  regenerateSshConfig,
  regenerateTestAccountsFile,
  type SshEntry,
  sessionEnvWithSecrets,
  sshPromptLine,
  testAccountsPromptLine,
  testDoppler,
  testSshConnection,
  updateProjectSecrets,
} from "./index.js";
import { sshConfigText } from "./ssh.js";
import { writeProjectSecrets } from "./store.js";

const sandbox = fileSandbox();
const shop: SshEntry = { alias: "shop", host: "shop.test", user: "deploy", identityFile: "~/.ssh/my key" };
const account = { label: "admin", url: "https://shop.test/login", username: "ada", password: "hunter2" };

let slug: string;
beforeEach(async () => {
  slug = await makeProject();
});
const fileOf = (name: string) => join(getProjectDir(slug), name);
const modeOf = (name: string) => statSync(fileOf(name)).mode & 0o777;

describe("the secrets of a project", () => {
  it("are private, replaced as a whole, and read without unknown fields", async () => {
    expect(await readProjectSecrets(slug)).toEqual({});
    writeFileSync(fileOf("secrets.json"), JSON.stringify({ ssh: [{ ...shop, extra: 1 }], extra: 1 }));
    expect(await readProjectSecrets(slug)).toEqual({ ssh: [shop] });
    await writeProjectSecrets(slug, { testAccounts: [account] });
    expect(await readProjectSecrets(slug)).toEqual({ testAccounts: [account] });
    expect(modeOf("secrets.json")).toBe(0o600);
  });

  it("lose nothing if two lists change at the same time", async () => {
    await Promise.all([
      updateProjectSecrets(slug, (secrets) => ({ ...secrets, ssh: [shop] })),
      updateProjectSecrets(slug, (secrets) => ({ ...secrets, testAccounts: [account] })),
    ]);
    expect(await readProjectSecrets(slug)).toEqual({ ssh: [shop], testAccounts: [account] });
  });

  it("never recreate the folder of a removed project", async () => {
    rmSync(getProjectDir(slug), { recursive: true });
    await expect(writeProjectSecrets(slug, {})).rejects.toThrow(
      `[secrets] refusing to create unknown project directory "${slug}".`,
    );
    expect(existsSync(getProjectDir(slug))).toBe(false);
  });

  it.each([
    ["no JSON", "{"],
    ["another type", "[]"],
    ["an entry without host", JSON.stringify({ ssh: [shop, { ...shop, alias: "b", host: "" }] })],
    ["a host that adds lines", JSON.stringify({ ssh: [{ ...shop, host: "a\n  ProxyCommand evil" }] })],
    ["a key file that ends its quotes", JSON.stringify({ ssh: [{ ...shop, identityFile: 'a" b' }] })],
    ["an alias that is an option", JSON.stringify({ ssh: [{ ...shop, alias: "-oProxyCommand" }] })],
  ])("aren't changed if they are damaged, nor is what was generated from them: %s", async (_, damaged) => {
    await writeProjectSecrets(slug, { ssh: [shop], testAccounts: [account] });
    await regenerateSshConfig(slug);
    await regenerateTestAccountsFile(slug);
    const made = ["ssh-config", "test-accounts.json"].map((name) => readFileSync(fileOf(name), "utf8"));
    writeFileSync(fileOf("secrets.json"), damaged);

    const sentence = `${fileOf("secrets.json")} exists but could not be read; refusing to overwrite it.`;
    await expect(writeProjectSecrets(slug, {})).rejects.toThrow(sentence);
    await expect(regenerateSshConfig(slug)).rejects.toThrow(sentence);
    await expect(regenerateTestAccountsFile(slug)).rejects.toThrow(sentence);
    expect(await testSshConnection(slug, "shop")).toMatchObject({ connected: false, stderr: sentence });
    expect(await testDoppler(slug)).toMatchObject({ ok: false, error: sentence });
    expect(await sessionEnvWithSecrets(slug)).toMatchObject({ HOME: sandbox.home });
    expect(readFileSync(fileOf("secrets.json"), "utf8")).toBe(damaged);
    expect(["ssh-config", "test-accounts.json"].map((name) => readFileSync(fileOf(name), "utf8"))).toEqual(
      made,
    );
  });
});

describe("the SSH configuration", () => {
  it("is read correctly by the real program", async () => {
    await writeProjectSecrets(slug, { ssh: [shop, { ...shop, alias: "other", port: 2222 }] });
    const path = await regenerateSshConfig(slug);
    expect(path).toBe(fileOf("ssh-config"));
    expect(modeOf("ssh-config")).toBe(0o600);
    const read = (alias: string) =>
      spawnSync("ssh", ["-G", "-F", String(path), alias], { encoding: "utf8" }).stdout.split("\n");
    expect(read("shop")).toEqual(
      expect.arrayContaining([
        "hostname shop.test",
        "user deploy",
        "port 22",
        "identityfile ~/.ssh/my key",
        "identitiesonly yes",
        "stricthostkeychecking accept-new",
        "serveraliveinterval 60",
      ]),
    );
    expect(read("other")).toContain("port 2222");
    expect(sshConfigText({ ssh: [shop] })).toMatch(/^# Generated by plenara — DO NOT EDIT\.\n[\s\S]*60\n$/);
    expect(await sshPromptLine(slug)).toBe(
      `SSH access is configured for this project. Use: \`ssh -F ${path} <alias>\`. Available aliases: shop, other. Credentials are local-only and never synced to Voxbury.`,
    );
  });

  it("is deleted with the last entry", async () => {
    await writeProjectSecrets(slug, { ssh: [shop] });
    await regenerateSshConfig(slug);
    await writeProjectSecrets(slug, { ssh: [] });
    expect(await regenerateSshConfig(slug)).toBeNull();
    expect(existsSync(fileOf("ssh-config"))).toBe(false);
    expect(await sshPromptLine(slug)).toBeNull();
    expect(await testSshConnection(slug, "shop")).toEqual({
      connected: false,
      stdout: "",
      stderr: "No SSH entries configured for this project.",
      exitCode: null,
    });
  });

  it("is tested with the alias as destination, even if that looks like an option", async () => {
    await writeProjectSecrets(slug, { ssh: [shop] });
    answerTool(sandbox, { tool: "ssh", words: ["-v"], stdout: "ok\n" });
    expect(await testSshConnection(slug, "-v")).toEqual({
      connected: true,
      stdout: "ok\n",
      stderr: "",
      exitCode: 0,
    });
    expect(toolCalls(sandbox, "ssh").at(-1)?.args.slice(-4)).toEqual(["--", "-v", "echo", "ok"]);
    answerTool(sandbox, {
      tool: "ssh",
      words: ["shop"],
      exit: 255,
      stderr: `Permission denied${"!".repeat(2000)}`,
    });
    const refused = await testSshConnection(slug, "shop");
    expect(refused).toMatchObject({ connected: false, exitCode: 255 });
    expect(refused.stderr).toMatch(/^Permission denied!{983}$/);
  });
});

it("lists test accounts for the agent without their passwords", async () => {
  await writeProjectSecrets(slug, { testAccounts: [account] });
  const path = await regenerateTestAccountsFile(slug);
  expect(path).toBe(fileOf("test-accounts.json"));
  expect(readFileSync(String(path), "utf8")).toBe(`${JSON.stringify([account], null, 2)}\n`);
  expect(modeOf("test-accounts.json")).toBe(0o600);
  const line = await testAccountsPromptLine(slug);
  expect(line).toContain(
    `are in ${path} (local to this machine, never synced). Accounts: admin (${account.url}).`,
  );
  expect(line).not.toContain(account.password);

  await writeProjectSecrets(slug, { testAccounts: [] });
  expect(await regenerateTestAccountsFile(slug)).toBeNull();
  expect(existsSync(fileOf("test-accounts.json"))).toBe(false);
  expect(await testAccountsPromptLine(slug)).toBeNull();
});

describe("Doppler", () => {
  const doppler = { project: "shop", config: "dev", serviceToken: "dp.st.1" };
  const link = (secrets: ProjectSecrets = { doppler }) => writeProjectSecrets(slug, secrets);
  const values = {
    DOPPLER_PROJECT: { computed: "shop" },
    STRIPE: { computed: "s-1", raw: "s-0" },
    LANG: { raw: "doppler" },
    RESTRICTED: { computed: null, raw: null },
  };

  it("gives a session its secrets, which override other variables, but never its own token", async () => {
    await link();
    vi.stubEnv("DOPPLER_TOKEN", "of this machine");
    answerTool(sandbox, { tool: "doppler", args: ["secrets"], stdout: JSON.stringify(values), times: 2 });
    const env = await sessionEnvWithSecrets(slug, " brain \n");
    vi.unstubAllEnvs();
    expect(env).toMatchObject({ STRIPE: "s-1", LANG: "doppler", VOXBURY_API_TOKEN: "brain" });
    expect(Object.keys(env).filter((name) => /^DOPPLER_|^RESTRICTED$/.test(name))).toEqual([]);
    expect(await testDoppler(slug)).toEqual({ ok: true, count: 2, sampleKeys: ["LANG", "STRIPE"] });
    const call = toolCalls(sandbox, "doppler").at(-1);
    expect(call?.env).toContain("DOPPLER_TOKEN");
    expect(call?.args.join(" ")).toBe("secrets --project shop --config dev --json --no-update-check");
  });

  it.each([
    ["no JSON", { stdout: "login first" }, "Doppler returned non-JSON output."],
    ["null", { stdout: "null" }, "Doppler returned non-JSON output."],
    ["a refusal", { exit: 1, stderr: "Invalid token" }, "Invalid token"],
    ["a silent failure", { exit: 1 }, "Doppler call failed"],
  ])("reports the error, and the session starts anyway: %s", async (_, answer, error) => {
    await link();
    answerTool(sandbox, { tool: "doppler", ...answer });
    expect(await fetchDopplerSecrets(slug)).toEqual({ ok: false, error });
    const env = await sessionEnvWithSecrets(slug, " ");
    expect(env.HOME).toBe(sandbox.home);
    expect(env).not.toHaveProperty("VOXBURY_API_TOKEN");
  });

  it("reports that it isn't linked or not installed", async () => {
    expect(await testDoppler(slug)).toMatchObject({ error: "Doppler not configured for this project." });
    await link();
    vi.stubEnv("PATH", "/usr/bin");
    expect(await testDoppler(slug)).toMatchObject({
      error: "doppler CLI not installed. Install with: brew install dopplerhq/cli/doppler",
    });
    vi.unstubAllEnvs();
  });
});
