// Runs the built program and records the stops of its event loop.
import { fileURLToPath } from "node:url";
import { watch } from "./watch-loop.mjs";

// Otherwise the timer would keep the program from ending.
watch.unref();

const program = new URL("../dist/cli.js", import.meta.url);
// The program finds itself by this path when it starts another process of its own.
process.argv[1] = fileURLToPath(program);
await import(program.href);
