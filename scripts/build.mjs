/*
 * Builds even if nothing changed, unless `--if-stale` is given.
 */
import { buildIfStale } from "./build-parts.mjs";

const isForced = !process.argv.includes("--if-stale");
if (!(await buildIfStale({ isForced }))) process.exitCode = 1;
