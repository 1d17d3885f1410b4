/*
 * Runs Vite with the given arguments, but only once ensurePackages succeeds.
 */
import { ensurePackages } from "./packages.mjs";
import { runTool } from "./run.mjs";

if (!ensurePackages() || !runTool("vite/bin/vite.js", process.argv.slice(2))) process.exitCode = 1;
