/*
 * Runs the project registry on real files and checks its return values, its errors and the JSON it
 * leaves on disk. Before each test, a hook creates an empty data directory, names it in an
 * environment variable and builds a registry whose cloud address comes from a variable that tests
 * can change. Small helpers build paths into that directory, read files and list slugs. Several
 * tests edit or delete files behind the registry's back between calls, which works because it
 * reads its records from disk again when they have changed.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { defaultColumns } from "../../../common/records/columns.js";
import { fileSandbox } from "../../../test/bench/index.js";
import { foreignBrainMessage } from "./cloud-binding.js";
import { ProjectRegistry } from "./project-registry.js";

let data: string;
let registry: ProjectRegistry;
/**
 * The registry's callback reads this variable at each call, so a test can switch the cloud address
 * without building a new registry.
 */
let workersUrl: string | undefined;

beforeEach(() => {
  data = mkdtempSync(join(fileSandbox().root, "data-"));
  // The registry takes no path, so this variable is what leads it to the new directory. It must be
  // set before the first call that touches files.
  process.env.PLENARA_DATA_DIR = data;
  workersUrl = undefined;
  registry = new ProjectRegistry(async () => workersUrl);
});

const projectFile = (slug: string, name: string) => join(data, "projects", slug, name);
const read = (path: string) => readFileSync(path, "utf8");
const slugs = async () => (await registry.listWithSlugs()).map((project) => project.slug);

/** Returns every file in the data directory with its text. */
function everything(): Record<string, string> {
  // With `recursive`, `name` is only the last part of a path, so the full path has to be built
  // from `parentPath`. Otherwise the `meta.json` files of two projects would share one key.
  const files = readdirSync(data, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  return Object.fromEntries(
    files.map((file) => [join(file.parentPath, file.name), read(join(file.parentPath, file.name))]),
  );
}

describe("add", () => {
  it.each([
    ["those of the settings", [], ["Backlog", "In Progress", "Review", "Done", "Later"]],
    ["the usual ones where cards would lack one", ["done"], ["Backlog", "In Progress", "Review", "Done"]],
  ])("gives a new project its columns: %s", async (_, missing, titles) => {
    const later = { id: "later", title: "Later", locked: false, gateType: null, position: 4 };
    // The first case keeps all columns, so the extra "Later" shows that the settings are used. The
    // second drops "done" from the settings, and the expected result is the usual four columns,
    // without "Later".
    const defaults = [...defaultColumns(), later].filter(({ id }) => !missing.includes(id));
    writeFileSync(join(data, "config.json"), JSON.stringify({ defaultColumns: defaults }));
    await registry.add("", "Shop");
    const { columns } = JSON.parse(read(projectFile("shop", "board.json")));
    expect(columns.map(({ title }: { title: string }) => title)).toEqual(titles);
  });

  // The arrays hold the arguments of `add` in order. Those left out arrive as undefined, so the
  // defaults apply. The null in the slug case only fills the parent's place: "Our Client" becomes
  // the slug "our-client", while the shown name stays "Client".
  it.each([
    ["the folder's name", ["/home/ann/Site Files"], "Site Files", "site-files"],
    ["a given name", ["/home/ann/site", "Client Site (2)"], "Client Site (2)", "client-site-2"],
    ["a name with umlauts", ["/home/ann/site", "Bäckerei Möß"], "Bäckerei Möß", "baeckerei-moess"],
    ["a given slug", ["/home/ann/site", "Client", null, "Our Client"], "Client", "our-client"],
    ["no folder and no name", [""], "Untitled", "untitled"],
  ] as const)(
    "names a project after %s",
    async (_, [path, name, parent, slug], expectedName, expectedSlug) => {
      const meta = await registry.add(path, name, parent, slug);
      // The id is 8 random bytes in hex, hence 16 digits. The position is 0 because there are no
      // siblings: the search for the highest position starts at -1, and 1 is added.
      expect(meta).toMatchObject({
        id: expect.stringMatching(/^[0-9a-f]{16}$/),
        name: expectedName,
        position: 0,
      });
      expect(await registry.resolveSlug(meta.id)).toBe(expectedSlug);
      expect(await registry.get(expectedSlug)).toEqual(meta);
      // A new board has no `cards` key at all, and an unexpected one would fail this comparison.
      expect(JSON.parse(read(projectFile(expectedSlug, "board.json")))).toEqual({
        columns: expect.objectContaining({ length: 4 }),
        dependencies: [],
      });
      expect(read(projectFile(expectedSlug, "sessions.json"))).toBe("{}\n");
    },
  );

  it("creates a slug for a name without Latin letters", async () => {
    const meta = await registry.add("/home/ann/日本語");
    // Such a name gives an empty slug, so `add` falls back to "project-" and the first six digits
    // of the id.
    expect(await slugs()).toEqual([`project-${meta.id.slice(0, 6)}`]);
    expect(meta.name).toBe("日本語");
  });

  it("refuses a registered folder and a taken slug, and changes nothing", async () => {
    await registry.add("/home/ann/site", "Client Site");
    // An empty path is never a duplicate, so two projects without a folder must both be accepted.
    await registry.add("", "Browsed");
    await registry.add("", "Browsed too");
    const before = everything();
    await expect(registry.add("/home/ann/site", "Other")).rejects.toThrow(
      'Duplicate repo path: "/home/ann/site" is already registered as "Client Site"',
    );
    const taken = 'A project named "client-site" is already on this machine. Choose another name.';
    // The folder is new here, so the path check passes and the slug check has to refuse: "client
    // site" also becomes "client-site".
    await expect(registry.add("/home/ann/other", "client site")).rejects.toThrow(taken);
    expect(everything()).toEqual(before);

    // A damaged file still occupies its slug, because `add` checks whether `meta.json` exists, not
    // whether it can be parsed. Otherwise the new project would overwrite it.
    writeFileSync(projectFile("client-site", "meta.json"), "{");
    await expect(registry.add("/home/ann/other", "client site")).rejects.toThrow(taken);
  });

  it("keeps the cards of a project whose damaged meta was deleted", async () => {
    await registry.add("/home/ann/site", "Site");
    writeFileSync(
      projectFile("site", "board.json"),
      '{"columns":[],"dependencies":[],"cards":[{"id":"abcde"}]}',
    );
    // Without `meta.json` the slug is free again, but the board file is still there. `add` must
    // write a board only where none exists, or the card would be lost.
    rmSync(projectFile("site", "meta.json"));
    await registry.add("/home/ann/site", "Site");
    expect(await registry.getBoard("site")).toMatchObject({ cards: [{ id: "abcde" }] });
  });
});

describe("remove", () => {
  it.each([
    ["its slug", () => "site"],
    ["its id", (id: string) => id],
  ])("deletes a project by %s", async (_, key) => {
    const { id } = await registry.add("/home/ann/site");
    await registry.add("/home/ann/other");
    await registry.remove(key(id));
    // This listing includes names that start with a dot, so it also proves that the temporary
    // `.removed` folder is gone.
    expect(readdirSync(join(data, "projects"))).toEqual(["other"]);
  });

  it("deletes a project whose meta can't be read", async () => {
    await registry.add("/home/ann/site");
    writeFileSync(projectFile("site", "meta.json"), "{");
    // Works because `remove` looks for the folder first. A search through the readable projects
    // would not find this one.
    await registry.remove("site");
    expect(registry.slugsInUse()).toEqual([]);
  });

  // Apart from "nobody", which simply has no folder, these keys can't be slugs. Used in a path,
  // some would lead to the projects folder itself, its parent or an existing project, so they must
  // fail before anything is moved.
  it.each(["", ".", "..", "../projects/site", "site/", ".removed", "nobody"])("refuses %j", async (key) => {
    await registry.add("/home/ann/site");
    const before = everything();
    await expect(registry.remove(key)).rejects.toThrow(`Project "${key}" not found`);
    expect(everything()).toEqual(before);
  });
});

describe("lists", () => {
  it("sort by position, then name, and skip what isn't a project", async () => {
    for (const name of ["Late", "Zebra", "Ape"]) await registry.add("", name);
    const without = JSON.parse(read(projectFile("late", "meta.json")));
    delete without.position;
    writeFileSync(projectFile("late", "meta.json"), JSON.stringify(without));
    // Two separate calls give both Ape and Zebra position 0, so the name decides between them.
    // Late has lost its position and counts as infinitely far back, although it was added first.
    await registry.reorderProjects(null, ["ape"]);
    await registry.reorderProjects(null, ["zebra"]);
    // Three ways to fail as a record: text that isn't complete JSON, an object without a name, and
    // JSON that isn't an object.
    for (const [slug, text] of [
      ["cut", '{"id"'],
      ["empty", "{}"],
      ["bare", "null"],
    ] as const) {
      mkdirSync(join(data, "projects", slug));
      writeFileSync(projectFile(slug, "meta.json"), text);
    }
    writeFileSync(join(data, "projects", "stray.txt"), "");

    expect(await slugs()).toEqual(["ape", "zebra", "late"]);
    expect((await registry.list())[0]).not.toHaveProperty("slug");
    expect(registry.slugsInUse().sort()).toEqual(["ape", "bare", "cut", "empty", "late", "zebra"]);
    expect(await registry.get("cut")).toBeNull();
  });

  it("skip a project whose record can't be read, but it doesn't count as unknown", async () => {
    await registry.add("", "Site");
    const meta = projectFile("site", "meta.json");
    rmSync(meta);
    // A link to itself exists but can't be opened, and fails with ELOOP. That code doesn't mean
    // "no file", so `get` passes the error on, while a list skips just this project.
    symlinkSync("meta.json", meta);
    expect(await registry.list()).toEqual([]);
    await expect(registry.get("site")).rejects.toThrow("ELOOP");
  });

  it("are empty without a projects folder", async () => {
    expect([await registry.list(), registry.slugsInUse(), await registry.get("site")]).toEqual([
      [],
      [],
      null,
    ]);
  });
});

describe("cloud binding", () => {
  it("treats a project of another organization's cloud as a local one, and leaves its file", async () => {
    await registry.add("/home/ann/site");
    // The spaces and slashes must be gone from the stored `cloudBrain`. The check below still
    // passes this untidy form, which must count as the same cloud.
    workersUrl = " https://ours.example// ";
    await registry.updateMeta("site", { cloudSynced: true });
    expect(await registry.get("site")).toMatchObject({
      cloudSynced: true,
      cloudBrain: "https://ours.example",
    });
    expect(
      await registry.get("site").then((meta) => meta && foreignBrainMessage(meta, workersUrl)),
    ).toBeNull();

    // No configured cloud at all also makes a project with a stored address a foreign one.
    for (const url of ["https://theirs.example", undefined]) {
      workersUrl = url;
      const [meta] = await registry.list();
      expect(meta?.cloudSynced).toBe(false);
      expect(meta && foreignBrainMessage(meta, workersUrl)).toBe(
        "site on this machine syncs to another organization's Voxbury (https://ours.example). Remove it from this machine first.",
      );
    }
    // `list` changes only a copy, so the project counts as synced again once the matching address
    // is back.
    expect(read(projectFile("site", "meta.json"))).toContain('"cloudSynced": true');
  });

  it("counts a project that was synced before addresses were stored as ours", async () => {
    await registry.add("/home/ann/site");
    // `workersUrl` is undefined here, so the change stores no `cloudBrain`. A synced project
    // without an address must not be shown as local.
    await registry.updateMeta("site", { cloudSynced: true });
    expect(await registry.get("site")).toMatchObject({ cloudSynced: true });
  });

  it("reads the cloud's address from the configuration by default", async () => {
    writeFileSync(join(data, "config.json"), '{"cloud":{"workersUrl":"https://ours.example/"}}');
    const own = new ProjectRegistry();
    await own.add("/home/ann/site");
    expect(await own.updateMeta("site", { cloudSynced: true })).toMatchObject({
      cloudBrain: "https://ours.example",
    });
  });
});

describe("changes", () => {
  it("clean up mail domains and addresses, remove cleared fields and keep the others", async () => {
    const { id } = await registry.add("/home/ann/site");
    const meta = JSON.parse(read(projectFile("site", "meta.json")));
    // `laterField` stands for a field that the registry doesn't know and must carry through each
    // change. `claudeBaseDir` is there to be cleared by the second change.
    writeFileSync(
      projectFile("site", "meta.json"),
      JSON.stringify({ ...meta, laterField: 1, claudeBaseDir: "/b" }),
    );
    await registry.updateMeta(id, {
      clientDomains: ["https://Client.example/x", "@mail.client.example", "word", "tom@mail.example"],
      clientEmails: [" Ann@Client.example ", "ann@client.example", "nobody"],
      chromeDevtoolsUrl: "http://localhost:1",
      teamworkDefaultDueDays: 0,
      githubRepo: "a/b",
      cardDefaults: { model: "m" },
      syncSkerrow: false,
    });
    // Null removes a field, and so does an empty `chromeDevtoolsUrl`, but an empty `gitlabProject`
    // is kept as a value. The 0 and the false from the first change must survive too, so clearing
    // can't go by falsiness.
    const changed = await registry.updateMeta("site", {
      chromeDevtoolsUrl: "",
      claudeBaseDir: null,
      githubRepo: null,
      cardDefaults: null,
      gitlabProject: "",
    });
    expect(changed).toEqual({
      ...meta,
      laterField: 1,
      clientDomains: ["client.example", "mail.client.example"],
      clientEmails: ["ann@client.example", "tom@mail.example"],
      teamworkDefaultDueDays: 0,
      gitlabProject: "",
      syncSkerrow: false,
      updatedAt: expect.any(String),
    });
    expect(JSON.parse(read(projectFile("site", "meta.json")))).toEqual(changed);
  });

  it("rename without changing the slug, and refuse an empty name or another project's folder", async () => {
    await registry.add("/home/ann/site", "Site");
    await registry.add("/home/ann/other", "Other");
    expect(await registry.rename("site", "  New  ")).toMatchObject({ name: "New" });
    await expect(registry.rename("site", "  ")).rejects.toThrow("Project name is required");
    await expect(registry.setRepoPath("site", "/home/ann/other")).rejects.toThrow(
      'Duplicate repo path: "/home/ann/other" is already registered as "Other"',
    );
    // A project may be given the folder it already has, because the duplicate check leaves the
    // project itself out.
    expect(await registry.setRepoPath("site", "/home/ann/site")).toMatchObject({
      repoPath: "/home/ann/site",
    });
    expect(await registry.setRepoBaseRefs("site", { api: "main" })).toMatchObject({
      repoBaseRefs: { api: "main" },
    });
    expect((await slugs()).sort()).toEqual(["other", "site"]);
  });

  it("fail for an unknown project, and for an unreadable one with the reason", async () => {
    await expect(registry.updateMeta("..", {})).rejects.toThrow('Project ".." not found');
    await expect(registry.rename("site", "x")).rejects.toThrow('Project "site" not found');
    await registry.add("/home/ann/site");
    writeFileSync(projectFile("site", "meta.json"), '{"id":');
    // The slug is accepted because `meta.json` exists, so the error comes from the update itself
    // and names the file, instead of claiming that there is no project.
    await expect(registry.rename("site", "x")).rejects.toThrow(
      `${projectFile("site", "meta.json")} exists but could not be read; refusing to overwrite it.`,
    );
    expect(read(projectFile("site", "meta.json"))).toBe('{"id":');
  });

  it("don't overwrite each other", async () => {
    await registry.add("/home/ann/site");
    const other = new ProjectRegistry(async () => undefined);
    // All three change the same file at once, two through one registry and one through another.
    // Each must start from what the one before it wrote, or a field would be missing at the end.
    await Promise.all([
      registry.updateMeta("site", { githubRepo: "a/b" }),
      other.updateMeta("site", { gitlabProject: "c/d" }),
      registry.rename("site", "New"),
    ]);
    expect(await registry.get("site")).toMatchObject({
      githubRepo: "a/b",
      gitlabProject: "c/d",
      name: "New",
    });
  });
});

describe("order in folders", () => {
  beforeEach(async () => {
    // Positions count per folder, so the tests start with a and b at 0 and 1 in f1, and c and d at
    // 0 and 1 outside.
    for (const name of ["a", "b"]) await registry.add("", name, "f1");
    for (const name of ["c", "d"]) await registry.add("", name);
  });

  const positions = async () =>
    (await registry.listWithSlugs())
      .map((each) => `${each.slug}:${each.parentFolderId}:${each.position}`)
      .sort();

  // With position 1, c is inserted between a and b, and the three are renumbered 0, 1, 2. The
  // folder that c leaves isn't renumbered, so d stays at 1.
  it.each([
    ["behind the others", undefined, ["a:f1:0", "b:f1:1", "c:f1:2", "d:null:1"]],
    ["to the front", 0, ["a:f1:1", "b:f1:2", "c:f1:0", "d:null:1"]],
    ["between the others", 1, ["a:f1:0", "b:f1:2", "c:f1:1", "d:null:1"]],
  ])("moves a project %s", async (_, position, expected) => {
    const moved = await registry.setParentFolder("c", "f1", position);
    expect(await positions()).toEqual(expected);
    expect(await registry.get("c")).toEqual(moved);
  });

  it("renumbers up to the first project that is not in the folder", async () => {
    await expect(registry.reorderProjects("f1", ["b", "c", "a"])).rejects.toThrow(
      'Project "c" parentFolderId mismatch (expected f1)',
    );
    await expect(registry.reorderProjects(null, ["x"])).rejects.toThrow('Project "x" not found');
    // b was already set to 0 when c stopped the run, and that stays. a was never reached and keeps
    // its old 0, so both now share a position.
    expect(await positions()).toEqual(["a:f1:0", "b:f1:0", "c:null:0", "d:null:1"]);
  });

  it("moves the projects of a removed folder", async () => {
    await registry.reparentByFolder("f1", null);
    // Only the parent changes, not the positions, so a and c now share 0, and b and d share 1.
    // Lists order such pairs by name.
    expect(await positions()).toEqual(["a:null:0", "b:null:1", "c:null:0", "d:null:1"]);
    expect(existsSync(join(data, "folders.json"))).toBe(false);
  });
});
