/*
 * Runs the command-line program in a sandbox against a test team cloud, and checks its exit code,
 * its output and what arrives in the cloud's registry. The steps build on each other: the cloud
 * settings must be stored before seeding can work, and the lookup of `sow` needs the chips that
 * `--apply` has published. At the end, replaced routes show how the command reports a cloud that
 * lacks the endpoint or refuses the token.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { defaultConfig } from "../../common/records/default-config.js";
import { CapabilityClient } from "../../server/cowork/chips/registry/capability-client.js";
import { findChip } from "../../server/cowork/chips/run/chip.js";
import { ensureCoworkerSkills } from "../../server/cowork/chips/skills/run-options.js";
import { openSandbox, openTeamCloud, runProgram } from "../bench/index.js";

it("fills an empty registry with the app's own skills, but only with `--apply`", async () => {
  const sandbox = openSandbox({ apply: true });
  const cloud = await openTeamCloud();
  const { registry } = cloud;
  // Puts the exit code and both trimmed outputs into one array, so that a single `toEqual` also
  // proves that the other stream stayed empty.
  const run = async (...words: string[]) => {
    const { stdout, stderr, code } = await runProgram(sandbox, words);
    return [code, stdout.trim(), stderr.trim()];
  };
  expect(await run("capabilities-seed")).toEqual([
    1,
    "",
    expect.stringMatching(/^Cloud sync is not configured/),
  ]);
  const settings = { enabled: true, workersUrl: cloud.url, apiToken: cloud.token };
  await run("config", "set", "cloud", JSON.stringify(settings));

  // The result is the same before and after the skills are copied to this machine.
  const both = /^marketing: 1 captured, 0.*\nproposals: 11 captured, 0/;
  expect(await run("capabilities-seed")).toEqual([0, expect.stringMatching(both), ""]);
  await ensureCoworkerSkills(defaultConfig());
  expect((await run("capabilities-seed"))[1]).toMatch(both);
  // Both runs so far reported captured skills, yet without `--apply` nothing may reach the
  // registry.
  expect(registry.chips).toEqual([]);
  expect(await run("capabilities-seed", "--apply")).toEqual([
    0,
    "marketing: 1 captured, 1 published\nproposals: 11 captured, 11 published",
    "",
  ]);
  expect(registry.versions.get("project-architect@1")).toMatchObject([{ path: "SKILL.md" }]);
  // 1 chip for marketing and 11 for proposals make 12.
  expect(registry.chips).toHaveLength(12);
  // The chip for a document has no skill of its own. It uses the skill of its family.
  const shared = [{ id: "project-architect", version: 1 }];
  expect(await findChip(new CapabilityClient(cloud.url, cloud.token), "sow")).toMatchObject({
    dependsOn: shared,
  });

  expect((await run("capabilities-seed", "--family", "security"))[2]).toMatch(/^Unknown family "security"/);
  // `replace` returns a function that ends the replacement. It must be called before the next
  // case, or the 404 would still answer.
  const undeployed = cloud.replace("GET /api/capabilities", { status: 404 });
  expect(await run("capabilities-seed")).toEqual([1, "", expect.stringContaining("endpoint was not found")]);
  undeployed();
  const rejecting = cloud.replace("GET /api/capabilities", {
    status: 403,
    json: { error: "Invalid API token" },
  });
  expect(await run("capabilities-seed", "--apply")).toEqual([
    1,
    "",
    expect.stringContaining("token was rejected"),
  ]);
  rejecting();
  expect(await run("chips-draft")).toEqual([0, expect.stringMatching(/^No chip packages in /), ""]);
  expect(existsSync(join(sandbox.dataDir, "marketing-plan-skills"))).toBe(false);
});
