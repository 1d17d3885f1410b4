import { readdirSync, readFileSync } from "node:fs";
import { isBuiltin } from "node:module";
import { dirname, join, normalize } from "node:path";
import { importsOf } from "./check-imports.mjs";
import { sourceFiles } from "./source-files.mjs";

/** Files that are started by a person, by the page's HTML or by a tool that finds them by their path. */
const STARTED = [
  /^desktop\/main\.ts$/,
  /^web-ui\/(kit-page\/)?main\.tsx$/,
  /^web-ui\/kit-page\/sections\//,
  /^(test|bench|scripts)\//,
  /\.(test|fixture)\.tsx?$/,
  /\.d\.[cm]?ts$/,
];
/** Tests may spread literals, since that keeps their tables short. */
const TESTS = /\.(test|fixture)\.tsx?$|^(test|bench|scripts)\//;
const EXPORTED =
  /^export\s+(?:async\s+)?(?:abstract\s+)?(?:function\*?|const|let|class|interface|type|enum)\s+([\w$]+)/gm;
/** A test may contain texts that look like imports, so only valid package names count. */
const PACKAGE = /^(@[\w-]+\/)?\w[\w-]*$/;
const QUOTED = /["'`]([^"'`\n]+)["'`]/g;

/** Finds what is no longer used, and what hides mistakes from the compiler, each as "file: problem". */
export function findUnused(root) {
  const settings = readdirSync(root).filter((name) => /\.(ts|json)$/.test(name) && !/^package/.test(name));
  const files = [...settings, ...sourceFiles(root, /\.(ts|tsx|mjs|css)$/)].map((path) => {
    const text = withoutComments(readFileSync(join(root, path), "utf8"));
    return { path, text, quoted: [...text.matchAll(QUOTED)].map((found) => found[1]) };
  });
  return [
    ...unusedNames(files),
    ...unusedFiles(files),
    ...wrongPackages(root, files),
    ...spreadLiterals(files),
  ];
}

/** Only finds comments at the start of a line, because a string can contain comment signs too. */
function withoutComments(text) {
  const blank = (comment) => comment.replace(/[^\n]/g, " ");
  return text.replace(/^[ \t]*\/\*[\s\S]*?\*\//gm, blank).replace(/^[ \t]*\/\/.*$/gm, blank);
}

/** Finds exported names that occur only once in all sources. */
function unusedNames(files) {
  const counts = new Map();
  for (const { text } of files) {
    for (const [word] of text.matchAll(/[\w$]+/g)) counts.set(word, (counts.get(word) ?? 0) + 1);
  }
  return files
    .filter(({ path }) => !/\.css$/.test(path))
    .flatMap(({ path, text }) =>
      [...text.matchAll(EXPORTED)]
        .filter(([, name]) => counts.get(name) === 1)
        .map(([, name]) => `${path}: nobody uses "${name}"`),
    );
}

function unusedFiles(files) {
  const named = new Set();
  for (const { path, quoted } of files) {
    for (const word of quoted) {
      named.add(moduleOf(word));
      if (word.startsWith(".")) named.add(moduleOf(normalize(join(dirname(path), word))));
    }
  }
  return files
    .filter(({ path }) => /\.tsx?$/.test(path) && !STARTED.some((place) => place.test(path)))
    .filter(({ path }) => !named.has(moduleOf(path)))
    .map(({ path }) => `${path}: no other file names it`);
}

const moduleOf = (path) => path.replace(/\.(js|jsx|ts|tsx|mjs)$/, "");

/** Finds packages that are declared but not used, and packages that are used but not declared. */
function wrongPackages(root, files) {
  const { dependencies, devDependencies } = JSON.parse(readFileSync(join(root, "package.json"), "utf8"));
  const declared = Object.keys({ ...dependencies, ...devDependencies });
  const used = new Set(
    files.flatMap(({ quoted }) => quoted).map((word) => packageOf(word.replace(/^.*node_modules\//, ""))),
  );
  const types = (name) => name.replace(/^@types\//, "");
  const imported = files.flatMap(({ path, text }) =>
    importsOf(text).map(({ target }) => ({ path, name: packageOf(target) })),
  );
  return [
    ...declared
      .filter(
        (name) =>
          !used.has(name) && !(name !== types(name) && (types(name) === "node" || used.has(types(name)))),
      )
      .map((name) => `package.json: nobody uses "${name}"`),
    ...imported
      .filter(({ name }) => PACKAGE.test(name) && !isBuiltin(name))
      .filter(({ name }) => !declared.includes(name) && !declared.includes(`@types/${name}`))
      .map(({ path, name }) => `${path}: "${name}" is not declared in package.json`),
  ];
}

function packageOf(word) {
  return word.split("/", word.startsWith("@") ? 2 : 1).join("/");
}

/**
 * Finds object literals that are spread into another one, because the compiler doesn't check those for unknown fields.
 */
function spreadLiterals(files) {
  return files
    .filter(({ path }) => /\.tsx?$/.test(path) && !TESTS.test(path))
    .flatMap(({ path, text }) =>
      [...text.matchAll(/\.\.\.\{(?!\s*\[)/g)].map(({ index }) => {
        const line = text.slice(0, index).split("\n").length;
        return `${path}:${line}: write the fields of this literal where it is spread`;
      }),
    );
}
