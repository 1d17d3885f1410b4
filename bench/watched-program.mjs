// The built program, with an eye on its event loop.
import { fileURLToPath } from "node:url";
import "./watch-loop.mjs";

const program = new URL("../dist/cli.js", import.meta.url);
// By this the program knows how to call itself.
process.argv[1] = fileURLToPath(program);
await import(program.href);
