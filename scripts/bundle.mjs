import { createHash } from "node:crypto";
import { chmodSync, mkdirSync, writeFileSync } from "node:fs";
import { basename, dirname, join, relative, resolve } from "node:path";
import { build } from "esbuild";
import { build as buildWithVite } from "vite";
import { joinChunks } from "./join-chunks.mjs";
import { ROOT } from "./run.mjs";

/** Packages with other files next to their code, which a bundle would lose. */
const NOT_BUNDLED = ["@lydell/node-pty"];

/**
 * Defines `require` for older packages in the bundle, because ES modules don't have it. Only added to files that call
 * it, because Node has to load more for it.
 */
const REQUIRE_FOR_BUNDLED_PACKAGES =
  'import { createRequire as __createRequire } from "node:module"; const require = __createRequire(import.meta.url);\n';

/** Only bundles the English messages of the schema library, because nobody needs the fifty other languages. */
const englishAlone = {
  name: "english-alone",
  setup({ onLoad }) {
    onLoad({ filter: /[\\/]zod[\\/]v4[\\/]locales[\\/]index\.js$/ }, () => ({
      contents: 'export { default as en } from "./en.js";',
    }));
  },
};

const OPTIONS = {
  absWorkingDir: ROOT,
  bundle: true,
  platform: "node",
  format: "esm",
  target: "node20.19",
  external: NOT_BUNDLED,
  plugins: [englishAlone],
  legalComments: "none",
  logLevel: "warning",
  write: false,
};

/**
 * Commands that run with each prompt, or that users type for a quick answer. Each is built as a single file, because
 * users notice the time that Node needs for every additional file.
 */
const IN_ONE_FILE = ["cli/hooks/memory-capture.ts", "cli/commands/list.ts", "cli/commands/status.ts"];

const MAIN = "cli/main.ts";
/**
 * The hook that runs twice for each tool call of an agent. It is built into `cli.js`, the only CommonJS file, because
 * preparing for ES modules takes Node a sixth of its start time.
 */
const TOOL_CALL_HOOK = "cli/hooks/ingest.ts";
const IN_COMMON_JS = {
  format: "cjs",
  define: { "import.meta.url": "__fileUrl" },
  banner: { js: 'const __fileUrl = require("node:url").pathToFileURL(__filename).href;' },
};

/** The command that starts the server. It has files of its own, so that those of all other commands stay small. */
const SERVER = "cli/commands/serve.ts";
/**
 * The modules that each server loads before its first answer. The build joins them and their imports into one file, so
 * that the server starts faster.
 */
const SERVER_START = [
  SERVER,
  "server/focus/manager/focus-manager.ts",
  "server/focus/live/focus-workspace.ts",
  "server/focus/running/keep-awake.ts",
  "server/focus/store/focus-session-store.ts",
];
/**
 * Modules that the server runs in threads of their own. They aren't joined with the others, so that a thread loads no
 * more than it needs.
 */
const THREADS = ["server/cowork/seo/redirects/map-thread.ts"];

/** Writes `dist/cli.js`, `dist/desktop.js` and their chunks, which are loaded when a command needs them. */
export async function buildPrograms(dist) {
  const server = await buildServer(dist);
  const commands = await buildCommands(dist, server.folder);
  return {
    inputs: [...server.inputs, ...commands.inputs, ...notBundledFiles()],
    outputs: [...server.outputs, ...commands.outputs],
  };
}

/**
 * Builds the server, and the desktop application, which contains one. Their folder is named after a hash of its
 * content, so that a server that runs for days still finds its own files after the next build.
 */
async function buildServer(dist) {
  const { metafile, outputFiles } = await build({
    ...OPTIONS,
    entryPoints: { serve: SERVER, desktop: "desktop/main.ts" },
    outdir: dist,
    splitting: true,
    chunkNames: "[name]-[hash]",
    metafile: true,
  });
  const texts = new Map(outputFiles.map(({ path, text }) => [basename(path), text]));
  const outputs = Object.entries(metafile.outputs);
  const files = new Map(
    outputs.map(([path, { imports, exports, entryPoint }]) => [
      basename(path),
      {
        text: texts.get(basename(path)),
        imports: imports
          .filter(({ kind, external }) => kind === "import-statement" && !external)
          .map((each) => basename(each.path)),
        exports,
        isEntry: entryPoint !== undefined,
      },
    ]),
  );
  const fileOf = (source) => basename(outputs.find(([, { entryPoint }]) => entryPoint === source)[0]);
  const joined = await joinChunks(files, SERVER_START.map(fileOf), THREADS.map(fileOf), OPTIONS);
  const sum = createHash("sha256");
  for (const [name, text] of [...joined].sort()) sum.update(name).update(text);
  const folder = `server/${sum.digest("hex").slice(0, 12)}`;
  const written = [...joined].map(([name, text]) => write(join(dist, folder, name), text));
  written.push(write(join(dist, "desktop.js"), `import("./${folder}/desktop.js");\n`));
  return { folder, inputs: inputsOf(metafile), outputs: written };
}

async function buildCommands(dist, serverFolder) {
  const served = resolve(ROOT, SERVER);
  const elsewhere = {
    name: "server-elsewhere",
    setup({ onLoad, onResolve }) {
      onResolve({ filter: /^server:/ }, () => ({ path: `../${serverFolder}/serve.js`, external: true }));
      onLoad({ filter: /serve\.ts$/ }, ({ path }) =>
        path === served ? { contents: 'export { serve } from "server:";' } : null,
      );
    },
  };
  const { metafile, outputFiles } = await build({
    ...OPTIONS,
    plugins: [...OPTIONS.plugins, elsewhere],
    entryPoints: { cli: MAIN },
    outdir: dist,
    splitting: true,
    chunkNames: "chunks/[name]-[hash]",
    metafile: true,
  });
  const texts = new Map(outputFiles.map(({ path, text }) => [path, text]));
  for (const source of IN_ONE_FILE) texts.set(...(await inOneFile(source, metafile.outputs)));
  const [main, mainText] = await inOneFile(MAIN, metafile.outputs, IN_COMMON_JS);
  texts.delete(main);
  const outputs = [...texts].map(([path, text]) => write(path, text));
  // Write the `package.json` files and `cli.js` last and right after each other. Agents may call the program during the
  // build, and it only works if these files match.
  const types = { chunks: "module", server: "module", ".": "commonjs" };
  for (const [folder, type] of Object.entries(types)) {
    outputs.push(write(join(dist, folder, "package.json"), `${JSON.stringify({ type })}\n`));
  }
  writeFileSync(main, mainText);
  chmodSync(main, 0o755);
  return { inputs: inputsOf(metafile), outputs: [...outputs, main] };
}

/**
 * Builds a module again as a single file, with everything that it imports statically. What it imports on demand stays
 * in the chunks, except for `TOOL_CALL_HOOK`.
 */
async function inOneFile(entryPoint, outputs, options = {}) {
  const files = new Map(
    Object.entries(outputs).map(([file, { entryPoint: source = "" }]) => [
      resolve(ROOT, source),
      resolve(ROOT, file),
    ]),
  );
  const outfile = files.get(resolve(ROOT, entryPoint));
  const loadLater = ({ kind, resolveDir, path }) => {
    const source = resolve(resolveDir, path.replace(/\.js$/, ".ts"));
    if (kind !== "dynamic-import" || source === resolve(ROOT, TOOL_CALL_HOOK)) return null;
    const file = relative(dirname(outfile), files.get(source)).replaceAll("\\", "/");
    return { path: `./${file}`, external: true };
  };
  const { outputFiles } = await build({
    ...OPTIONS,
    ...options,
    entryPoints: [entryPoint],
    outfile,
    plugins: [
      ...OPTIONS.plugins,
      { name: "load-later", setup: ({ onResolve }) => onResolve({ filter: /^\./ }, loadLater) },
    ],
  });
  return [outfile, outputFiles[0].text];
}

function write(path, text) {
  const firstLine = /^#!.*\n/.exec(text)?.[0] ?? "";
  const rest = text.slice(firstLine.length);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, firstLine + (/\brequire\b/.test(rest) ? REQUIRE_FOR_BUNDLED_PACKAGES : "") + rest);
  return path;
}

const inputsOf = ({ inputs }) => Object.keys(inputs).map((path) => resolve(ROOT, path));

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
