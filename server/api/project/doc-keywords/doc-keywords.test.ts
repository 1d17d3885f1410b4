import { mkdir, mkdtemp, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { describe, expect, it } from "vitest";
import { collectDependencyFacts, findInstalledVersion } from "./dependency-facts.js";
import { type DocLookup, proposeDocKeywords } from "./propose-doc-keywords.js";
import { parsePyproject, parseRequirements } from "./python-manifests.js";
import { highestVersionInSpec } from "./version-numbers.js";

async function repoWith(files: Record<string, unknown>): Promise<string> {
  const root = await mkdtemp(join(tmpdir(), "k-"));
  for (const [path, content] of Object.entries(files)) {
    await mkdir(dirname(join(root, path)), { recursive: true });
    await writeFile(join(root, path), typeof content === "string" ? content : JSON.stringify(content));
  }
  return root;
}

const nobodyKnows: DocLookup = async () => null;

it.each([
  ["^1.2 || ^2.3", "2.3"],
  ["^8.1|^7.4", "8.1"],
  [">=1.0 <2.0", null],
  ["git+https://host.test/a.git#1.2", null],
  ["^0", "0"],
  ["workspace:*", null],
  ["*", null],
  [{ version: "1" }, null],
])("finds in the range %j the version %s", (spec, expected) => {
  expect(highestVersionInSpec(spec)).toBe(expected);
});

describe("a repository's dependencies", () => {
  it("are read from the root and the folders in it, with installed versions first", async () => {
    const root = await repoWith({
      "package.json": {
        dependencies: { react: "^18.0.0", left: "^1.0.0", "../../outside": "1" },
        devDependencies: { "@types/react": "1", vitest: "^4.1.0" },
      },
      "node_modules/react/package.json": { version: "18.2.0" },
      "node_modules/hidden/package.json": { dependencies: { no: "1" } },
      "app/package.json": { dependencies: { react: "^19.0.0", vitest: "^3.0.0" } },
      "api/composer.json": {
        require: { php: "^8.2", "ext-json": "*", "Laravel/Framework": "^10.0", "acme/branch": "^2.0" },
      },
      "api/composer.lock": {
        packages: [
          { name: "laravel/framework", version: "v11.3.1" },
          { name: "acme/branch", version: "dev-main" },
        ],
      },
      "broken/package.json": "{",
      ".tool/package.json": { dependencies: { no: "1" } },
    });
    const facts = await collectDependencyFacts(root);
    const rows = [...facts].map(([key, { version, dev, source }]) => [key, version, dev, source]);
    expect(rows).toEqual([
      ["react", "18.2.0", false, "package.json"],
      ["left", "1.0.0", false, "package.json"],
      ["../../outside", "1", false, "package.json"],
      ["vitest", "4.1.0", false, "package.json"],
      ["php", "8.2", false, "api/composer.json"],
      ["laravel/framework", "11.3.1", false, "api/composer.json"],
      ["acme/branch", "2.0", false, "api/composer.json"],
    ]);
    expect(facts.get("react")?.seen).toEqual([
      { version: "18.2.0", source: "package.json" },
      { version: "18.2.0", source: "app/package.json" },
    ]);
  });

  it("are read from Python's manifests", () => {
    const requirements =
      "Django[argon2]==4.2 # web\n-r more.txt\nhttpx ; python_version >= '3.8'\nx @ git://a.test/x\n";
    expect(parseRequirements(requirements)).toEqual([
      { name: "django", version: "4.2" },
      { name: "httpx", version: null },
    ]);
    const project = [
      "[project] # main",
      'name = "shop"',
      "dependencies = [",
      '  "Flask[async]~=3.0", # "not-this"',
      "  'color#1==1.5',",
      "]",
      'other = ["no"]',
      "[tool.poetry.dependencies]",
      'python = "^3.11"',
      'Pandas = { version = "^2.1", optional = true }',
      "[tool.poetry.group.dev.dependencies]",
      'no = "1"',
    ].join("\n");
    expect(parsePyproject(project)).toEqual([
      { name: "flask", version: "3.0" },
      { name: "color", version: "1" },
      { name: "pandas", version: "2.1" },
    ]);
  });

  it.each([
    ["Vue.js", "vue"],
    ["nodejs", "node"],
    ["Tailwind CSS", "tailwindcss"],
    ["Symfony", "symfony/framework-bundle"],
    ["Angular", "@angular/core"],
    ["Tiptap", "@tiptap/a"],
    ["js", null],
    ["", null],
  ])("are found under the name %j as %j", async (name, key) => {
    const names = [
      "vue",
      "node",
      "tailwindcss",
      "symfony/framework-bundle",
      "@angular/core",
      "@tiptap/b",
      "@tiptap/a",
    ];
    const root = await repoWith({
      "package.json": { dependencies: Object.fromEntries(names.map((one) => [one, "1"])) },
    });
    expect(findInstalledVersion(await collectDependencyFacts(root), name)?.key ?? null).toBe(key);
  });
});

describe("proposeDocKeywords", () => {
  const manifest = {
    dependencies: { react: "18.2.0", small: "0.12.5" },
    devDependencies: { alpha: "4.1.0", any: "*" },
  };

  it("checks the existing keywords in order, then suggests new ones", async () => {
    const root = await repoWith({ "package.json": manifest, "composer.json": { require: { php: "^8.2" } } });
    const known: DocLookup = async (name) => ({ htmx: true, gone: false })[name] ?? null;
    const proposals = await proposeDocKeywords(root, ["react 17", "gone 2", "htmx", "odd", "small"], known);
    expect(
      proposals.map((one) => [one.kind, one.current, one.proposed, one.reason, one.defaultChecked]),
    ).toEqual([
      ["update", "react 17", "react 18", "package.json has 18.2.0", true],
      [
        "stale",
        "gone 2",
        "gone 2",
        "Not in the project's dependencies and the Docs Service can't find it",
        false,
      ],
      ["keep", "htmx", "htmx", "Not in the project's dependencies, but the Docs Service finds it", true],
      ["keep", "odd", "odd", "Not in the project's dependencies", true],
      ["keep", "small", "small", "In package.json", true],
      ["add", null, "alpha 4", "Dev dependency in package.json", false],
      ["add", null, "any", "Dev dependency in package.json", false],
    ]);
  });

  it.each([
    ["react 18", "keep", "react 18"],
    ["react v18.2", "keep", "react v18.2"],
    ["react 18.1", "update", "react 18.2"],
  ])("checks %j: %s", async (keyword, kind, proposed) => {
    const root = await repoWith({ "package.json": manifest });
    expect((await proposeDocKeywords(root, [keyword], nobodyKnows))[0]).toMatchObject({ kind, proposed });
  });

  it("reports different versions", async () => {
    const root = await repoWith({
      "package.json": { dependencies: { react: "1.0.0" } },
      "app/package.json": { dependencies: { react: "2.0.0" } },
    });
    const reason = "package.json has 1.0.0; app/package.json has 2.0.0";
    expect(await proposeDocKeywords(root, ["react"], nobodyKnows)).toMatchObject([{ kind: "keep", reason }]);
    expect(await proposeDocKeywords(root, [], nobodyKnows)).toMatchObject([{ proposed: "react 2" }]);
  });
});
