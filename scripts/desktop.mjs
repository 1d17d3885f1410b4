/*
 * Hands desktop.js to startProgram and waits for that call to settle.
 */
import { startProgram } from "./start-program.mjs";

await startProgram("desktop.js");
