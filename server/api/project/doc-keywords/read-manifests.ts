import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { isObject, ownEntries } from "../../../../common/json.js";
import { isPlainName } from "../../../../common/plain-name.js";
import { FILES_AT_ONCE, mapInParallel } from "../../../store/trust/map-in-parallel.js";
import { parsePyproject, parseRequirements } from "./python-manifests.js";
import { highestVersionInSpec } from "./version-numbers.js";

/** A dependency as one manifest declares it. */
export interface DependencyFact {
  name: string;
  version: string | null;
  /** Whether the dependency is only needed for development. */
  dev: boolean;
  /** The manifest's path in the repository. */
  source: string;
  /**
   * Whether an existing keyword can stand for this dependency, but no new keyword is suggested for it. This is the case
   * for PHP itself.
   */
  matchOnly?: boolean;
}

/** Returns the dependencies in all manifests of one folder. Ignores missing and damaged ones. */
export async function manifestFacts(root: string, folder: string, prefix: string): Promise<DependencyFact[]> {
  const facts = await Promise.all([
    npmDependencyFacts(root, folder, `${prefix}package.json`),
    composerDependencyFacts(folder, `${prefix}composer.json`),
    requirementsDependencyFacts(folder, `${prefix}requirements.txt`),
    pythonDependencyFacts(folder, `${prefix}pyproject.toml`),
  ]);
  return facts.flat();
}

async function npmDependencyFacts(root: string, folder: string, source: string): Promise<DependencyFact[]> {
  const manifest = await readJson(join(folder, "package.json"));
  const declared = declarations(manifest, "dependencies", "devDependencies");
  const libraries = declared.filter(({ name }) => !name.startsWith("@types/"));
  return mapInParallel(libraries, FILES_AT_ONCE, async ({ name, range, dev }) => {
    const installed = (await installedNpmVersion(folder, name)) ?? (await installedNpmVersion(root, name));
    return { name, version: installed ?? highestVersionInSpec(range), dev, source };
  });
}

async function installedNpmVersion(folder: string, name: string): Promise<string | null> {
  const parts = name.split("/");
  if (!parts.every(isPlainName)) return null;
  const { version } = (await readJson(join(folder, "node_modules", ...parts, "package.json"))) ?? {};
  return typeof version === "string" && version !== "" ? version : null;
}

async function composerDependencyFacts(folder: string, source: string): Promise<DependencyFact[]> {
  const declared = declarations(await readJson(join(folder, "composer.json")), "require", "require-dev");
  if (declared.length === 0) return [];
  const locked = lockedVersions(await readJson(join(folder, "composer.lock")));
  return declared
    .map((declaration) => ({ ...declaration, name: declaration.name.toLowerCase() }))
    .filter(({ name }) => !name.startsWith("ext-"))
    .map(({ name, range, dev }) => ({
      name,
      version: locked.get(name) ?? highestVersionInSpec(range),
      dev,
      source,
      matchOnly: name === "php",
    }));
}

/** Returns the installed versions from Composer's lock file, by package. Leaves out branches, such as "dev-main". */
function lockedVersions(lock: Record<string, unknown> | null): Map<string, string> {
  const packages = [lock?.packages, lock?.["packages-dev"]].flatMap((list) =>
    Array.isArray(list) ? list : [],
  );
  return new Map(
    packages.flatMap((entry: unknown): [string, string][] => {
      const { name, version } = isObject(entry) ? entry : {};
      const number = typeof version === "string" ? /^v?(\d.*)$/.exec(version)?.[1] : undefined;
      return typeof name === "string" && number !== undefined ? [[name.toLowerCase(), number]] : [];
    }),
  );
}

async function requirementsDependencyFacts(folder: string, source: string): Promise<DependencyFact[]> {
  const text = await readText(join(folder, "requirements.txt"));
  return parseRequirements(text).map((requirement) => ({ ...requirement, dev: false, source }));
}

async function pythonDependencyFacts(folder: string, source: string): Promise<DependencyFact[]> {
  const text = await readText(join(folder, "pyproject.toml"));
  return parsePyproject(text).map((requirement) => ({ ...requirement, dev: false, source }));
}

function declarations(manifest: Record<string, unknown> | null, runtime: string, development: string) {
  const entriesOf = (key: string, dev: boolean) =>
    ownEntries(manifest?.[key]).map(([name, range]) => ({ name, range, dev }));
  return [...entriesOf(runtime, false), ...entriesOf(development, true)];
}

async function readJson(path: string): Promise<Record<string, unknown> | null> {
  try {
    const value: unknown = JSON.parse(await readFile(path, "utf8"));
    return isObject(value) ? value : null;
  } catch {
    return null;
  }
}

function readText(path: string): Promise<string> {
  return readFile(path, "utf8").catch(() => "");
}
