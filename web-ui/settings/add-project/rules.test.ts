/*
 * Tests the wizard's rules as plain functions, without rendering anything or calling the server.
 * The tables feed `joinVerdict` one project, one choice of files and the state of this machine,
 * and the later tests cover the order of the project list, the matching of a folder to a project,
 * and the group labels.
 */
import { describe, expect, it } from "vitest";
import type { FilesChoice } from "./files-choice.js";
import { type FolderCheck, joinVerdict, type LocalStatus } from "./join-verdict.js";
import { groupOptions } from "./sidebar-groups.js";
import { matchingProject, projectsToJoin, type TeamProject } from "./team-projects.js";

const URL = "git@host.test:shop.git";
const shop: TeamProject = { slug: "shop", name: "Shop", repo_url: URL };
/**
 * A path on someone's disk is not a remote address, so this project counts as having none.
 */
const unshared: TeamProject = { ...shop, repo_url: "/home/ann/shop" };
const designs: TeamProject = { slug: "vediza-dav", name: "Vediza DAV", repo_url: null };

const folder = (origin: string | null): FilesChoice => ({ kind: "existing", path: "/code/shop", origin });
/**
 * The end slash is deliberate: the expected path is `/code/shop`, with no doubled slash.
 */
const clone: FilesChoice = { kind: "clone", parent: "/code/" };
const browseOnly: FilesChoice = { kind: "browseOnly" };
/**
 * An empty path makes the registration browse-only, just as a browse-only join sends an empty
 * `localPath`.
 */
const here = (repoPath: string): LocalStatus => ({
  registered: true,
  id: "1",
  repoPath,
  browseOnly: repoPath === "",
});
const free: FolderCheck = { exists: false, origin: null };

/**
 * The test's name, the project, the chosen files, and what this machine has. Parts left out of the
 * last one mean that the project isn't registered and the target hasn't been checked.
 */
type Case = [string, TeamProject, FilesChoice, { local?: LocalStatus; target?: FolderCheck | null }];

describe("joinVerdict", () => {
  // Each row ends with the expected `localPath` and `clone` flag. In the last row the registered
  // folder is `/code/shop/` and the target `/code/shop`; they must count as the same folder, or
  // the join would be refused as elsewhere.
  it.each<[...Case, string, boolean]>([
    ["a clone of it in another form", shop, folder("ssh://git@host.test/shop"), {}, "/code/shop", false],
    ["any folder for a project without an address", unshared, folder(null), {}, "/code/shop", false],
    ["no folder at all", shop, browseOnly, {}, "", false],
    ["a free folder to clone into", shop, clone, { target: free }, "/code/shop", true],
    ["the clone that is there", shop, clone, { target: { exists: true, origin: URL } }, "/code/shop", false],
    ["the designs, whose folder the app keeps", designs, clone, {}, "vediza-dav", false],
    ["the designs again", designs, folder(null), { local: here("/data/designs") }, "vediza-dav", false],
    [
      "the folder that it has here",
      shop,
      clone,
      { local: here("/code/shop/"), target: free },
      "/code/shop",
      true,
    ],
  ])(
    "accepts %s",
    (_, project, files, { local = { registered: false }, target = null }, localPath, isCloned) => {
      // The flag is false throughout, because none of these rows starts from a browse-only
      // registration.
      expect(joinVerdict({ project, files, local, target })).toEqual({
        ok: true,
        input: { slug: project.slug, localPath, clone: isCloned },
        reconnectsBrowseOnly: false,
      });
    },
  );

  // Each row ends with the expected reason and a part of the message. Where several obstacles
  // could apply, the row also fixes their order: `../up` is refused for its name although its
  // target is free.
  it.each<[...Case, string, string]>([
    ["elsewhere", shop, folder(URL), { local: here("/old") }, "elsewhere", "at /old."],
    ["here, for browsing only", shop, browseOnly, { local: here("/old") }, "elsewhere", "at /old."],
    [
      "another repository's",
      shop,
      folder("git@host.test:x.git"),
      {},
      "mismatch",
      `of git@host.test:x.git, not ${URL}.`,
    ],
    ["no repository's", shop, folder(null), {}, "mismatch", `not a clone of ${URL}.`],
    ["unchecked", shop, clone, {}, "targetUnchecked", "Could not check /code/shop."],
    [
      "taken",
      shop,
      clone,
      { target: { exists: true, origin: null } },
      "targetOccupied",
      "exists at /code/shop.",
    ],
    ["without an address", unshared, clone, {}, "noRemote", "Shop has no repository URL"],
    [
      "run by git",
      { ...shop, repo_url: "ext::sh -c evil" },
      clone,
      {},
      "noRemote",
      "Shop has no repository URL",
    ],
    [
      "out of the parent",
      { ...shop, slug: "../up" },
      clone,
      { target: free },
      "badName",
      '"../up" is no name',
    ],
  ])("refuses a location that is %s", (_, project, files, location, reason, words) => {
    const { local = { registered: false }, target = null } = location;
    const message = expect.stringContaining(words);
    // The reason must match exactly, but the message only has to contain the given words, so its
    // other wording can change.
    expect(joinVerdict({ project, files, local, target })).toEqual({ ok: false, reason, message });
  });

  it("connects a browse-only project to a folder", () => {
    // The empty path registers the project as browse-only, which skips the refusal for projects
    // that are elsewhere. The flag then depends only on the chosen files.
    const request = { project: shop, local: here(""), target: null };
    expect(joinVerdict({ ...request, files: folder(URL) })).toMatchObject({ reconnectsBrowseOnly: true });
    expect(joinVerdict({ ...request, files: browseOnly })).toMatchObject({ reconnectsBrowseOnly: false });
  });
});

describe("the team's projects", () => {
  const blog: TeamProject = { slug: "blog", name: "Our log", repo_url: null };
  const all = [blog, designs, shop];
  it("are listed with the chosen folder's project first, and those that can't be cloned last", () => {
    const namesOf = (files: FilesChoice, search = "") =>
      projectsToJoin(all, files, search).map(({ slug }) => slug);
    // Only `shop` matches the folder. The other two rank equally and keep their order from `all`,
    // because the sort is stable.
    expect(namesOf(folder(URL))).toEqual(["shop", "blog", "vediza-dav"]);
    // Nothing matches when cloning. `blog` has no address and drops to the end, while the design
    // project has none either but is exempt, since it is never cloned.
    expect(namesOf(clone)).toEqual(["vediza-dav", "shop", "blog"]);
    // The search ignores case and outer spaces.
    expect(namesOf(browseOnly, " LOG ")).toEqual(["blog"]);
  });

  it("match a folder only by their address, and only if it is a remote one", () => {
    // Another form of the same address still matches, and `toBe` checks that the very same object
    // is returned.
    expect(matchingProject(all, folder("https://host.test/shop/"))).toBe(shop);
    // The two texts are equal here, but a local path never identifies a repository.
    expect(matchingProject([unshared], folder("/home/ann/shop"))).toBeNull();
    expect(matchingProject(all, folder(null))).toBeNull();
    expect(matchingProject(all, clone)).toBeNull();
  });
});

it("names a group by its path, even if its parent is gone or is below the group itself", () => {
  // `c` names a parent that isn't in the list, so its path is just its own name. `d` and `e` are
  // each other's parent: from `d` the walk visits `e`, meets `d` again and stops, which gives
  // "About / Round".
  const groups = [
    { id: "a", name: "Web", parentId: null },
    { id: "b", name: "Shops", parentId: "a" },
    { id: "c", name: "Alone", parentId: "gone" },
    { id: "d", name: "Round", parentId: "e" },
    { id: "e", name: "About", parentId: "d" },
  ];
  const labels = groupOptions(groups).map(({ label }) => label);
  // The labels are sorted by their full path, not in the order of the groups.
  expect(labels).toEqual(["About / Round", "Alone", "Round / About", "Web", "Web / Shops"]);
});
