import { existsSync } from "node:fs";
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import {
  answerTool,
  makeRepo,
  type Sandbox,
  serveOverSsh,
  steerAgent,
  type TeamCloud,
} from "../../../../test/bench/index.js";
import { BoardManager } from "../../../store/board/board-manager.js";
import { cardInput } from "../../../store/board/project.fixture.js";
import { getProjectDir } from "../../../store/paths.js";
import type { ServerContext } from "../../context.js";
import { openCloudSite, type ProjectCaller } from "./cloud-site.fixture.js";

const ADDRESS = "git@host.test:shop.git";

let sandbox: Sandbox;
let cloud: TeamCloud;
let ctx: ServerContext;
let project: ProjectCaller;
beforeEach(async () => {
  ({ sandbox, cloud, ctx, project } = await openCloudSite());
  vi.spyOn(console, "error").mockReturnValue();
});

const files = { "CLAUDE.md": "Be brief." };

describe("project.add", () => {
  it("adds a folder as a project here and in the team cloud, without the password in its URL", async () => {
    const remote = "remote add origin https://ann:secret@git.test/a/b.git";
    const repoPath = await makeRepo({ files, run: [remote] });
    const added = await project.add({ repoPath, name: "My Shop" });
    expect(added).toMatchObject({ slug: "my-shop", name: "My Shop", cloudSynced: true, cloudError: null });
    expect(cloud.requestsTo("POST /api/projects").map(({ body }) => body)).toEqual([
      { slug: "my-shop", name: "My Shop", repoUrl: "https://git.test/a/b.git" },
    ]);
    expect(await ctx.registry.get("my-shop")).toMatchObject({ cloudSynced: true, cloudBrain: cloud.url });
    expect(await readFile(join(repoPath, ".claude/settings.local.json"), "utf8")).toContain("memory-capture");
    const taken = {
      code: "CONFLICT",
      message: expect.stringContaining('"my-shop" is already on this machine'),
    };
    await expect(project.add({ repoPath: "/srv/other", name: "my shop" })).rejects.toMatchObject(taken);
    await expect(project.add({ repoPath, name: "Other" })).rejects.toThrow(
      `Duplicate repo path: "${repoPath}" is already registered as "My Shop"`,
    );
    expect(await ctx.registry.list()).toHaveLength(1);
  });

  it.each([
    [
      "has one of that name",
      { status: 422 },
      'Voxbury already has a project named "repo". Remove this project',
    ],
    [
      "has one, and says so in another way",
      { status: 409 },
      'Voxbury already has a project named "repo". Remove this project',
    ],
    [
      "refuses",
      { status: 500, json: { error: "Full" } },
      "Voxbury answered HTTP 500: Full. Click Sync to Voxbury in",
    ],
    [
      "is out of reach",
      { drop: true },
      "Could not sync to Voxbury: The team cloud could not be reached. Click Sync to Voxbury in",
    ],
    [
      "is a sign-in page",
      { text: "<html>" },
      "Could not sync to Voxbury: The team cloud's answer could not be",
    ],
  ])("keeps the project on this machine if the cloud %s", async (_, reply, error) => {
    cloud.replace("POST /api/projects", reply);
    const added = await project.add({ repoPath: await makeRepo({ files }) });
    expect(added).toMatchObject({
      slug: "repo",
      cloudSynced: false,
      cloudError: expect.stringContaining(error),
    });
    expect(await ctx.registry.get("repo")).toMatchObject({ cloudSynced: false });
  });

  it("sends nothing to the cloud if the user doesn't want that, and finds a slug for any name", async () => {
    const added = await project.add({ repoPath: await makeRepo({ files }), name: "店", cloudSync: false });
    expect(added).toMatchObject({ name: "店", cloudSynced: false, cloudError: null });
    expect(added.slug).toMatch(/^project-/);
    expect(cloud.requests).toEqual([]);
  });

  it("also sends the cards that the project already had on this machine", async () => {
    const repoPath = await makeRepo({ files });
    await mkdir(getProjectDir("repo"), { recursive: true });
    const { id } = await new BoardManager("repo").createCard(cardInput("Old"));
    expect(await project.add({ repoPath })).toMatchObject({ cloudSynced: true, cloudError: null });
    expect(cloud.projects.get("repo")?.cards).toMatchObject([{ id, title: "Old" }]);
  });

  it("has an agent write instructions for a folder without any", async () => {
    steerAgent(sandbox.agentDir, { printAnswers: [{ answer: "# Shop" }] });
    const repoPath = await makeRepo();
    await project.add({ repoPath, cloudSync: false });
    const path = join(repoPath, "CLAUDE.md");
    await expect.poll(() => existsSync(path), { timeout: 30_000 }).toBe(true);
    expect(await readFile(path, "utf8")).toContain("# Shop");
  });
});

describe("project.joinProject", () => {
  const serveShop = async () => serveOverSsh(sandbox, "host.test", "shop.git", await makeRepo({ files }));

  it("clones a team project only once", async () => {
    await serveShop();
    cloud.addProject("shop", { name: "Shop", repo_url: ADDRESS });
    const localPath = join(sandbox.root, "code/shop");
    const input = { slug: "shop", localPath, clone: true };
    const joins = await Promise.all([project.joinProject(input), project.joinProject(input)]);
    const id = (await ctx.registry.get("shop"))?.id;
    const joined = { id, slug: "shop", name: "Shop", localPath, browseOnly: false };
    expect(joins).toMatchObject([joined, joined]);
    expect(await readdir(localPath)).toContain("CLAUDE.md");
    expect(await ctx.registry.list()).toMatchObject([{ cloudSynced: true, repoPath: localPath }]);
    await expect(project.joinProject({ slug: "shop", localPath: "" })).rejects.toMatchObject({
      code: "CONFLICT",
      message: `Shop is already on this machine at ${localPath}.`,
    });
  });

  it("adds a folder to a project that was only browsed", async () => {
    cloud.addProject("shop", { name: "Shop", repo_url: ADDRESS });
    expect(await project.joinProject({ slug: "shop", localPath: " " })).toMatchObject({
      localPath: "",
      browseOnly: true,
    });
    const localPath = await makeRepo({ files, run: [`remote add origin ${ADDRESS}`] });
    await project.joinProject({ slug: "shop", localPath });
    expect(await ctx.registry.list()).toMatchObject([{ cloudSynced: true, repoPath: localPath }]);
  });

  it("first sends the cards of a project that was never in a cloud, and doesn't join if that fails", async () => {
    cloud.addProject("shop", { name: "Shop" });
    await ctx.registry.add("", "Shop");
    const { id } = await new BoardManager("shop").createCard(cardInput("Mine"));
    const accept = cloud.replace("POST /api/projects/*/cards", { status: 500 });
    await expect(project.joinProject({ slug: "shop", localPath: "" })).rejects.toThrow(`${id}: HTTP 500`);
    expect((await ctx.registry.get("shop"))?.cloudSynced).toBeUndefined();
    accept();
    await project.joinProject({ slug: "shop", localPath: "" });
    expect(await (await ctx.getBoardManager("shop")).getCards()).toMatchObject([{ id, title: "Mine" }]);
  });

  it("explains why it refuses, before it writes anything", async () => {
    const occupied = await makeRepo({ files });
    const mine = await makeRepo({ files });
    await ctx.registry.add(mine, "Mine");
    cloud.addProject("shop", { name: "Shop", repo_url: ADDRESS });
    cloud.addProject("local", { name: "Local", repo_url: "/srv/local" });
    cloud.addProject("trick", { name: "Trick", repo_url: "ext::sh -c 'touch hacked'" });
    cloud.addProject("../up", { name: "Up" });
    const gone = join(sandbox.root, "gone");
    const refusals = [
      ["none", gone, true, "NOT_FOUND", "Project 'none' not found in Voxbury."],
      ["../up", "", false, "BAD_REQUEST", "Up can't be joined"],
      ["shop", occupied, true, "CONFLICT", `${occupied} already exists and is not a clone of ${ADDRESS}.`],
      ["shop", gone, false, "BAD_REQUEST", `${gone} does not exist.`],
      ["shop", gone, true, "FORBIDDEN", "Git on this computer has no access to the files of Shop."],
      ["shop", mine, false, "CONFLICT", `${mine} is already registered as "Mine". Choose another folder.`],
      ["local", gone, true, "BAD_REQUEST", "to clone: /srv/local is a folder on another machine. Choose"],
      ["trick", gone, true, "BAD_REQUEST", "Trick has no shared repository to clone. Choose"],
    ] as const;
    for (const [slug, localPath, clone, code, message] of refusals) {
      await expect(project.joinProject({ slug, localPath, clone })).rejects.toMatchObject({
        code,
        message: expect.stringContaining(message),
      });
    }
    for (const [stderr, message] of [
      ["git@host.test: Permission denied (publickey).", "Git on this computer has no access"],
      ["fatal: could not create work tree dir 'gone': Permission denied", "Git clone failed: "],
    ] as const) {
      answerTool(sandbox, { tool: "ssh", exit: 128, stderr });
      await expect(project.joinProject({ slug: "shop", localPath: gone, clone: true })).rejects.toThrow(
        message,
      );
    }
    expect(await ctx.registry.list()).toMatchObject([{ name: "Mine" }]);
    expect(existsSync(gone)).toBe(false);
    cloud.replace("GET /api/projects", { status: 503 });
    await expect(project.joinProject({ slug: "shop", localPath: "" })).rejects.toThrow(
      "Failed to fetch projects from Voxbury: HTTP 503",
    );
  });
});

it("leaves projects of another cloud alone", async () => {
  cloud.addProject("shop");
  await ctx.registry.add("", "Shop");
  await ctx.registry.updateMeta("shop", { cloudSynced: true });
  const path = join(getProjectDir("shop"), "meta.json");
  const meta = await readFile(path, "utf8");
  await writeFile(path, meta.replace(cloud.url, "https://other.test"));
  const input = { slug: "shop", localPath: "" };
  const calls = [
    () => project.syncToVoxbury(input),
    () => project.removeProjectFromVoxbury(input),
    () => project.disconnectProjectFromVoxbury(input),
    () => project.joinProject(input),
  ];
  for (const call of calls) {
    await expect(call()).rejects.toMatchObject({
      code: "CONFLICT",
      message: expect.stringContaining("syncs to another organization's Voxbury (https://other.test)"),
    });
  }
  expect(cloud.requests.every(({ method }) => method === "GET")).toBe(true);
});
