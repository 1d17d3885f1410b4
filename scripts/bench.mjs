import { ensureTools } from "./machine.mjs";
import { ensurePackages } from "./packages.mjs";
import { ROOT } from "./run.mjs";

if (!ensureTools() || !ensurePackages()) process.exit(1);
const { buildIfStale } = await import("./build-parts.mjs");
if (!(await buildIfStale())) process.exit(1);

// Loads the benchmarks with Vite, because they are written in TypeScript and aren't part of the build.
const { createServer } = await import("vite");
const loader = await createServer({
  root: ROOT,
  configFile: false,
  logLevel: "error",
  appType: "custom",
  server: { middlewareMode: true, hmr: false, ws: false, watch: null },
  optimizeDeps: { noDiscovery: true },
});
const { runBench } = await loader.ssrLoadModule("/bench/main.ts");
// Exit explicitly, because a failed benchmark may have left something open that would keep the command running.
process.exit(await runBench(process.argv.slice(2)));
