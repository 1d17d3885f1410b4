import { chmodSync } from "node:fs";
import { dirname, join, relative, resolve } from "node:path";
import { build } from "esbuild";
import { build as buildWithVite } from "vite";
import { ROOT } from "./run.mjs";

/** Packages with files of their own beside the code, which a bundle would lose. */
const NOT_BUNDLED = ["@lydell/node-pty"];

/** Older packages in the bundle still call `require`. */
const REQUIRE_FOR_BUNDLED_PACKAGES =
  'import { createRequire as __createRequire } from "node:module"; const require = __createRequire(import.meta.url);';

const OPTIONS = {
  absWorkingDir: ROOT,
  bundle: true,
  platform: "node",
  format: "esm",
  target: "node20.19",
  external: NOT_BUNDLED,
  banner: { js: REQUIRE_FOR_BUNDLED_PACKAGES },
  legalComments: "none",
  logLevel: "warning",
};

/**
 * What runs twice for each tool call of an agent, and what a person types to have a quick look. There every file that
 * Node has to load is felt.
 */
const IN_ONE_FILE = ["cli/main.ts", "cli/hooks/ingest.ts", "cli/commands/list.ts", "cli/commands/status.ts"];

/** Writes `dist/cli.js`, `dist/desktop.js` and their chunks, which load when a command needs them. */
export async function buildPrograms(dist) {
  const result = await build({
    ...OPTIONS,
    entryPoints: { cli: "cli/main.ts", desktop: "desktop/main.ts" },
    outdir: dist,
    splitting: true,
    chunkNames: "chunks/[name]-[hash]",
    metafile: true,
  });
  await joinChunks(result.metafile.outputs);
  chmodSync(join(dist, "cli.js"), 0o755);
  return {
    inputs: [...Object.keys(result.metafile.inputs).map((path) => resolve(ROOT, path)), ...notBundledFiles()],
    outputs: Object.keys(result.metafile.outputs).map((path) => resolve(ROOT, path)),
  };
}

/** Writes some modules anew, each with all that it imports at once. What it loads later are still the chunks. */
async function joinChunks(outputs) {
  const files = new Map(
    Object.entries(outputs).map(([file, { entryPoint = "" }]) => [
      resolve(ROOT, entryPoint),
      resolve(ROOT, file),
    ]),
  );
  for (const entryPoint of IN_ONE_FILE) {
    const outfile = files.get(resolve(ROOT, entryPoint));
    const loadLater = ({ kind, resolveDir, path }) => {
      if (kind !== "dynamic-import") return null;
      const file = files.get(resolve(resolveDir, path.replace(/\.js$/, ".ts")));
      return { path: `./${relative(dirname(outfile), file).replaceAll("\\", "/")}`, external: true };
    };
    await build({
      ...OPTIONS,
      entryPoints: [entryPoint],
      outfile,
      plugins: [{ name: "load-later", setup: ({ onResolve }) => onResolve({ filter: /^\./ }, loadLater) }],
    });
  }
}

function notBundledFiles() {
  return NOT_BUNDLED.map((name) => join(ROOT, "node_modules", name, "package.json"));
}

export async function buildPage() {
  const inputs = new Set([join(ROOT, "node_modules/tailwindcss/package.json")]);
  await buildWithVite({
    configFile: join(ROOT, "vite.config.ts"),
    logLevel: "warn",
    plugins: [
      {
        name: "remember-modules",
        generateBundle() {
          for (const id of this.getModuleIds()) inputs.add(id.replace(/^\0/, "").replace(/\?.*$/, ""));
        },
      },
    ],
  });
  return { inputs: [...inputs] };
}
