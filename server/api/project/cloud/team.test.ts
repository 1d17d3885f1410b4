import { beforeEach, describe, expect, it } from "vitest";
import type { TeamCloud } from "../../../../test/bench/index.js";
import type { ServerContext } from "../../context.js";
import { openCloudSite, type ProjectCaller } from "./cloud-site.fixture.js";

let cloud: TeamCloud;
let ctx: ServerContext;
let project: ProjectCaller;
beforeEach(async () => {
  ({ cloud, ctx, project } = await openCloudSite());
});

const stranger = {
  name: "",
  role: "member",
  isAdmin: false,
  canPlatformChips: false,
  departments: [],
  mainDepartment: null,
  isPlatform: null,
  picture: null,
  color: null,
  quellanSub: null,
  canDeploySites: false,
};

describe("optional information", () => {
  it("comes from the cloud", async () => {
    const ann = { name: "Ann", picture: null, color: "#fff" };
    cloud.documents.set("/api/whoami", { ...ann, isAdmin: true, canDeploySites: 1, isPlatform: true });
    const members = [{ ...ann, quellanSub: 5, role: "admin" }, { name: "Bo" }, null];
    cloud.documents.set("/api/members", { members });
    cloud.documents.set("/api/pages/note", { note: "Read this" });
    const files = [{ uploaded: "2026-02" }, { uploaded: "2026-10" }, {}];
    cloud.replace("GET /api/brain/shop/_index", { json: files });
    cloud.documents.set("/api/global-inbox", {
      projects: [{ slug: "shop" }, { slug: "far" }],
      cards: [{ id: "aaaaa", projectSlug: "far" }],
    });
    const { id } = await ctx.registry.add("", "Shop");
    // This project was never shared, and only has the same name.
    await ctx.registry.add("", "Far");
    await ctx.registry.updateMeta("shop", { cloudSynced: true });
    expect(await project.cloudWhoami()).toEqual({ ...stranger, ...ann, isAdmin: true, isPlatform: true });
    expect(ctx.config.cloud?.isPlatform).toBe(true);
    expect(await project.cloudMembers()).toEqual([{ ...ann, quellanSub: null, role: "admin" }]);
    expect(await project.cloudPageNote()).toEqual({ note: "Read this" });
    expect(await project.brainSyncStatus({ slug: id })).toEqual({
      enabled: true,
      fileCount: 3,
      lastSyncAt: "2026-10",
    });
    expect(await project.cloudGlobalInbox()).toEqual({
      projects: [
        { slug: "shop", joinedByMe: true },
        { slug: "far", joinedByMe: false },
      ],
      cards: [{ id: "aaaaa", projectSlug: "far", joinedByMe: false }],
    });
  });

  it("is empty without a cloud, or if an older cloud doesn't have it", async () => {
    const isEmpty = async (enabled: boolean) => {
      expect(await project.cloudWhoami()).toEqual(stranger);
      expect(await project.cloudMembers()).toEqual([]);
      expect(await project.cloudPageNote()).toEqual({ note: null });
      expect(await project.cloudGlobalInbox()).toEqual({ projects: [], cards: [] });
      const nothing = { enabled, fileCount: 0, lastSyncAt: null };
      expect(await project.brainSyncStatus({ slug: "shop" })).toEqual(nothing);
    };
    cloud.replace("* /**", { status: 404, json: { error: "Not found" } });
    await isEmpty(true);
    ctx.config.cloud = undefined;
    await isEmpty(false);
  });
});

describe("the team's projects", () => {
  it("are listed as the cloud has them, or the error says why not", async () => {
    cloud.addProject("shop", { name: "Shop", repo_url: "git@host.test:shop.git" });
    const shop = { slug: "shop", name: "Shop", repo_url: "git@host.test:shop.git" };
    expect(await project.cloudProjects()).toEqual([shop]);
    cloud.replace("GET /api/projects", { status: 502, times: 1 });
    await expect(project.cloudProjects()).rejects.toThrow("Failed to fetch projects from cloud: HTTP 502");
    cloud.replace("GET /api/projects", { text: "<html>", times: 1 });
    await expect(project.cloudProjects()).rejects.toThrow("could not be read");
    ctx.config.cloud = undefined;
    await expect(project.cloudProjects()).rejects.toMatchObject({ code: "PRECONDITION_FAILED" });
  });

  it("get the URL of their repository, without a password", async () => {
    cloud.addProject("shop");
    const set = (repoUrl: string, slug = "shop") => project.setSharedRepoUrl({ slug, repoUrl });
    const repoUrl = "https://git.test/a/b.git";
    expect(await set(" https://ann:secret@git.test/a/b.git ")).toEqual({ repoUrl });
    expect(cloud.projects.get("shop")?.repo_url).toBe(repoUrl);
    for (const wrong of ["", "/srv/shop", "ext::sh -c id", "a b@c:d"]) {
      await expect(set(wrong)).rejects.toMatchObject({
        code: "BAD_REQUEST",
        message: expect.stringContaining("the address of a remote git repository"),
      });
    }
    await expect(set(repoUrl, "../shop")).rejects.toMatchObject({ code: "BAD_REQUEST" });
    for (const [reply, sentence] of [
      [{ status: 404, json: { error: "Not found" } }, "Ask whoever runs it to deploy the latest Worker."],
      [{ status: 403, json: { error: "Admins only" } }, "Admins only"],
      [{ status: 500, text: "" }, "Voxbury did not save the repository URL (HTTP 500)."],
    ] as const) {
      cloud.replace("PUT /api/projects/*/repo", { ...reply, times: 1 });
      await expect(set(repoUrl)).rejects.toThrow(sentence);
    }
  });
});

describe("a project's memory", () => {
  it("is only synced if there is something to sync", async () => {
    const now = (slug = "shop") => project.syncBrainNow({ slug });
    await expect(now()).rejects.toThrow("Project not found.");
    await ctx.registry.add("", "Shop");
    await expect(now()).rejects.toThrow("Sync this project to Voxbury first.");
    await ctx.registry.updateMeta("shop", { cloudSynced: true });
    await expect(now()).rejects.toThrow("This project is browse-only (no local repo to sync).");
    await ctx.registry.setRepoPath("shop", "/srv/shop");
    const result = { pulled: ["a"], pushed: [], merged: [], conflicts: [], errors: [] };
    ctx.brain.syncBrain = async () => ({ ...result, unchanged: ["b", "c"], deferred: [] });
    expect(await now()).toEqual({ ...result, unchanged: 2 });
    ctx.config.cloud = undefined;
    await expect(now()).rejects.toThrow("Voxbury sync is off — enable it in Settings");
  });

  it("only loses the retired tool if the cloud can take its knowledge", async () => {
    await ctx.registry.add("", "Shop");
    const remove = (apply: boolean) => project.removeSkerrow({ slug: "shop", apply });
    expect(await project.skerrowStatus({ slug: "shop" })).toEqual({ installed: false });
    await expect(remove(false)).rejects.toThrow("This project has no local repo");
    await ctx.registry.setRepoPath("shop", "/srv/shop");
    expect(await remove(false)).toMatchObject({ applied: false });
    await expect(remove(true)).rejects.toThrow("Sync this project to Voxbury first. Its .skerrow knowledge");
    ctx.config.cloud = undefined;
    await expect(remove(true)).rejects.toThrow("Cloud sync is not configured, so this project's knowledge");
  });
});

it("returns the address of the user's profile", async () => {
  ctx.config.quellanBaseUrl = "https://id.test//";
  expect(await project.quellanSettingsUrl()).toBe("https://id.test/settings");
});
