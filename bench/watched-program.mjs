// The built program, with an eye on its event loop.
import { fileURLToPath } from "node:url";
import { watch } from "./watch-loop.mjs";

// The program ends when it has nothing more to do.
watch.unref();

const program = new URL("../dist/cli.js", import.meta.url);
// By this the program knows how to call itself.
process.argv[1] = fileURLToPath(program);
await import(program.href);
