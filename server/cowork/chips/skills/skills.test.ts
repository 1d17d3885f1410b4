/*
 * Checks what ends up on disk when skills come from the registry, from the app and from the user
 * at once. The tests work with real files in a sandbox, and only the registry's clients are faked.
 * The first groups call the steps directly: writing a set, syncing a family, placing the app's
 * skills and dropping those of another organization. The last group goes through the options that
 * an agent gets, which run these steps together and remember their result.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { defaultConfig } from "../../../../common/records/default-config.js";
import { fileSandbox, openSandbox } from "../../../../test/bench/index.js";
import { placeAppSkills } from "./app-skills.js";
import { materializeCapabilities } from "./materialize.js";
import { appSkillRunOptions, forgetAppSkills, skillRunOptions } from "./run-options.js";
import { dropFormerSkills, syncCapabilitySkills } from "./sync-skills.js";

let folder: string;
let count = 0;
// This only picks a new path and creates nothing, so the tests also cover a folder that doesn't
// exist yet.
beforeEach(() => {
  count += 1;
  folder = join(fileSandbox().tmpDir, `skills${count}`);
});

/**
 * The content defaults to the id, so `skill("a")` has one file with the text `a`.
 */
const skill = (id: string, content = id, path = "SKILL.md") => ({
  record: { id },
  files: [{ path, content }],
});
/**
 * Lists links as well as folders, so a test also sees skills that are linked from elsewhere.
 */
const names = () => readdirSync(join(folder, ".claude/skills")).sort();
const text = (id: string) => readFileSync(join(folder, ".claude/skills", id, "SKILL.md"), "utf8");

function write(path: string, content: string): void {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), content);
}

describe("the skills of a folder", () => {
  it("become those of the registry, except for added skills, and changed ones that the registry dropped", async () => {
    // Of these three, only `a` stays as written. `b` gets a new text and `linked` gets a link, so
    // the second run may remove only `a`.
    await materializeCapabilities(folder, [skill("a"), skill("b"), skill("linked")]);
    write(".claude/skills/b/SKILL.md", "mine");
    write(".claude/skills/c/SKILL.md", "mine too");
    write("elsewhere/SKILL.md", "x");
    // The link is relative to the skills folder and leads to `elsewhere` in the test's folder. It
    // must still work after the skills have moved to a newly built folder.
    symlinkSync("../../elsewhere", join(folder, ".claude/skills/own"));
    // The ordinary files of `linked` still match their hash, so only the extra link shows that the
    // skill was changed.
    symlinkSync("/dev/null", join(folder, ".claude/skills/linked/more"));
    await materializeCapabilities(folder, [skill("d")]);
    expect(names()).toEqual(["b", "c", "d", "linked", "own"]);
    expect([text("b"), text("own")]).toEqual(["mine", "x"]);
    expect(readlinkSync(join(folder, ".claude/skills/own"))).toBe("../../elsewhere");
    // Neither a temporary nor a parked folder may be left after a successful swap.
    expect(readdirSync(join(folder, ".claude")).sort()).toEqual([
      ".capabilities-materialized.json",
      "skills",
    ]);
    const marker = JSON.parse(readFileSync(join(folder, ".claude/.capabilities-materialized.json"), "utf8"));
    // `b` and `linked` are still installed but no longer in the marker, so later runs won't remove
    // them.
    expect(Object.keys(marker)).toEqual(["d"]);
  });

  // In the third case `b` is fine and only the second skill is bad. Still, `b` must not be
  // written, because the whole set is checked first.
  it.each([
    ["no skill", [], "refusing to materialize empty capability set"],
    ["no file", [{ record: { id: "a" }, files: [] }], "with no content"],
    ["an id that leads out", [skill("b"), skill("..")], "unsafe capability id: .."],
    ["a path that leads out", [skill("b", "x", "../a")], "unsafe path in capability b: ../a"],
    ["the path of the folder", [skill("b", "x", "")], "unsafe path in capability b: "],
  ])("stay unchanged if the registry has %s", async (_, set, refusal) => {
    write(".claude/skills/a/SKILL.md", "a");
    await expect(materializeCapabilities(folder, set)).rejects.toThrow(refusal);
    expect(names()).toEqual(["a"]);
  });

  it("are restored after a run that was killed between its two renames", async () => {
    write(".claude/skills/mine/SKILL.md", "x");
    // This is the state between the two renames: the old skills are parked, the new ones are still
    // in their temporary folder, and there is no `skills` folder.
    renameSync(join(folder, ".claude/skills"), join(folder, ".claude/.skills-old-1-ab"));
    write(".claude/.skills-tmp-1-ab/half/SKILL.md", "x");
    // Without a client there is nothing to fetch, but the call still repairs the folder and
    // returns it, because `mine` is back.
    expect(await syncCapabilitySkills("proposals", folder, null)).toBe(folder);
    expect([readdirSync(join(folder, ".claude")), names()]).toEqual([["skills"], ["mine"]]);
  });

  it("survive several runs at the same time", async () => {
    write(".claude/skills/mine/SKILL.md", "x");
    await Promise.all(["a", "b", "c"].map((id) => materializeCapabilities(folder, [skill(id)])));
    // The lock makes the three runs follow each other. Each one removes the unchanged skill of the
    // run before, so `mine` and the skill of the last run remain. Which one that is isn't fixed,
    // so only the number is checked.
    expect(names()).toHaveLength(2);
    expect(names()).toContain("mine");
  });
});

describe("a family of the registry", () => {
  // `asked` records each skill whose files are fetched. The content includes the version, so a
  // test can see which version was written.
  const client = (versions: Record<string, number | null>, asked: string[] = []) => ({
    list: async () => Object.entries(versions).map(([id, version]) => ({ id, label: id, version })),
    async files(id: string) {
      asked.push(id);
      return [{ path: "SKILL.md", content: `${id} ${versions[id]}` }];
    },
  });

  it("is only fetched again if its list has changed", async () => {
    const asked: string[] = [];
    const sync = (versions: Record<string, number | null>) =>
      syncCapabilitySkills("proposals", folder, client(versions, asked));
    expect(await sync({ a: 1, b: 1 })).toBe(folder);
    // The same ids and versions in another order are not a change, so `asked` stays at two.
    await sync({ b: 1, a: 1 });
    expect(asked).toEqual(["a", "b"]);
    await sync({ a: 2 });
    // The new version of `a` causes the third fetch. `b` is no longer in the list and nobody has
    // changed it, so it is removed.
    expect([asked.length, names(), text("a")]).toEqual([3, ["a"], "a 2"]);
  });

  it("that can't be read leaves existing skills alone, and returns null if there are none", async () => {
    const broken = { ...client({}), list: () => Promise.reject(new Error("returned 500")) };
    // The same failure is tried twice. With no skills on disk the result is null, and with one
    // skill it is the folder, so an agent can go on working with what is there.
    expect(await syncCapabilitySkills("proposals", folder, broken)).toBeNull();
    write(".claude/skills/a/SKILL.md", "x");
    expect(await syncCapabilitySkills("proposals", folder, broken)).toBe(folder);
  });

  it("replaces that of another organization, even if their skills have the same names or the new one can't be read", async () => {
    const [former, present] = ["https://former.example", "https://present.example"];
    // Both organizations offer `a` in version 1, so the lists look the same and only the URL tells
    // them apart.
    const of = (workersUrl: string) => ({
      ...client({ a: 1 }),
      workersUrl,
      files: async () => [{ path: "SKILL.md", content: workersUrl }],
    });
    await syncCapabilitySkills("proposals", folder, of(former));
    await syncCapabilitySkills("proposals", folder, of(present));
    expect(text("a")).toBe(present);
    write(".claude/skills/mine/SKILL.md", "mine");
    // The skills on disk came from `present`, so this call removes nothing. The next one names the
    // other URL, which makes `a` a leftover of another organization. `mine` never came from the
    // registry and stays both times.
    await dropFormerSkills(folder, present);
    expect(names()).toEqual(["a", "mine"]);
    await dropFormerSkills(folder, former);
    expect(names()).toEqual(["mine"]);
  });

  it("is put on top of the app's own skills again after the app has updated them", async () => {
    const app = join(fileSandbox().tmpDir, `app${count}`);
    const ship = (name: string, content: string) => {
      mkdirSync(join(app, name), { recursive: true });
      writeFileSync(join(app, name, "SKILL.md"), content);
    };
    const start = async () => {
      // The app doesn't ship `later` at first. A missing name is skipped as long as at least one
      // of the others is there.
      await placeAppSkills(folder, app, ["dna", "architect", "later"]);
      await syncCapabilitySkills("proposals", folder, client({ architect: 7 }));
    };
    ship("dna", "1");
    ship("architect", "1");
    await start();
    // The registry also has `architect`, and its version is written over the one that the app has
    // just placed.
    expect([text("dna"), text("architect")]).toEqual(["1", "architect 7"]);
    write(".claude/skills/dna/SKILL.md", "mine");
    write(".claude/skills/mine/SKILL.md", "mine");
    await start();
    // The comparison is with the app's hash from the last copy, not with the files in the folder.
    // The app's `dna` is the same as before, so the user's text stays.
    expect(text("dna")).toBe("mine");
    ship("architect", "2");
    ship("later", "2");
    await start();
    expect(names()).toEqual(["architect", "dna", "later", "mine"]);
    // The app's new `architect` first replaces the registry's version. The registry's list is
    // unchanged, yet version 7 must come back, so placing the skill has to make the sync forget
    // what it had written.
    expect([text("architect"), text("dna"), text("later")]).toEqual(["architect 7", "mine", "2"]);
    rmSync(app, { recursive: true });
    // Nothing is shipped any more, so the call returns before it touches the folder, and the
    // installed `dna` stays.
    expect(await placeAppSkills(folder, app, ["dna"])).toBe(false);
    expect(existsSync(join(folder, ".claude/skills/dna"))).toBe(true);
  });
});

describe("an agent that writes texts", () => {
  // The results are remembered for the life of the process, so without the reset a test could get
  // the folder of an earlier sandbox.
  beforeEach(() => {
    openSandbox({ apply: true });
    forgetAppSkills();
  });

  it("is told which skills are available", async () => {
    const { system, tools, cwd = "" } = await appSkillRunOptions(defaultConfig(), "Write.", ["Read"]);
    // The pattern ends right after one purpose, so it also shows that skills which aren't
    // installed are not offered.
    expect(system).toMatch(
      /^Write\.\n\nYou have specialized skills .*\n- writing proposals, SOWs, specs, and estimates$/,
    );
    expect(tools).toEqual(["Read", "Skill"]);
    expect(readdirSync(join(cwd, ".claude/skills"))).toEqual(["project-architect"]);
    const plan = await skillRunOptions(defaultConfig(), "Plan.", []);
    expect(existsSync(join(plan.cwd ?? "", ".claude/skills/marketing-plan/SKILL.md"))).toBe(true);
  });

  it("works without skills, and gets them as soon as there are some", async () => {
    const harness = join(fileSandbox().tmpDir, "harness");
    vi.stubEnv("PLENARA_HARNESS_DIR", harness);
    // The harness folder doesn't exist yet, so the first call finds no skills.
    const options = () => appSkillRunOptions(defaultConfig(), "Write.", ["Read"]);
    // Without skills, the prompt and the tools stay as they were, and there is no `cwd`.
    expect(await options()).toEqual({ system: "Write.", tools: ["Read"] });
    mkdirSync(join(harness, "dna"), { recursive: true });
    writeFileSync(join(harness, "dna/SKILL.md"), "x");
    // This works without `forgetAppSkills`, because a result of null is not remembered. A folder
    // that had been found would be returned again without a new check.
    expect((await options()).system).toContain("- designing distinctive websites");
    vi.unstubAllEnvs();
  });
});
