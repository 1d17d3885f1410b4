import { chmodSync } from "node:fs";
import { join, resolve } from "node:path";
import { build } from "esbuild";
import { build as buildWithVite } from "vite";
import { ROOT } from "./run.mjs";

/** Packages with files of their own beside the code, which a bundle would lose. */
const NOT_BUNDLED = ["@lydell/node-pty"];

/** Older packages in the bundle still call `require`. */
const REQUIRE_FOR_BUNDLED_PACKAGES =
  'import { createRequire as __createRequire } from "node:module"; const require = __createRequire(import.meta.url);';

/** Writes `dist/cli.js` and its chunks, which load when a command needs them. */
export async function buildPrograms(dist) {
  const result = await build({
    absWorkingDir: ROOT,
    entryPoints: { cli: "cli/main.ts" },
    outdir: dist,
    bundle: true,
    splitting: true,
    platform: "node",
    format: "esm",
    target: "node20.19",
    external: NOT_BUNDLED,
    chunkNames: "chunks/[name]-[hash]",
    banner: { js: REQUIRE_FOR_BUNDLED_PACKAGES },
    metafile: true,
    legalComments: "none",
    logLevel: "warning",
  });
  chmodSync(join(dist, "cli.js"), 0o755);
  return {
    inputs: [...Object.keys(result.metafile.inputs).map((path) => resolve(ROOT, path)), ...notBundledFiles()],
    outputs: Object.keys(result.metafile.outputs).map((path) => resolve(ROOT, path)),
  };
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
