/*
 * Bundles small programs and runs each in a process of its own, because the hooks act on a whole
 * process, to compare how commands and services treat uncaught errors.
 */
import { join } from "node:path";
import { build, stop } from "esbuild";
import { expect, it } from "vitest";
import { fileSandbox, runProgram } from "../test/bench/index.js";

/** Both kinds of error, and work that isn't done yet when they happen. */
const TASKS = `
  setTimeout(() => { throw new Error("first"); }, 1);
  setTimeout(() => { Promise.reject(new Error("second")); }, 2);
  setTimeout(() => process.stdout.write("done"), 20);
`;

/**
 * `setUp` runs after the hooks are installed. That is early enough, because they check for a
 * service only when an error arrives.
 */
async function runWithHooks(name: string, setUp: string) {
  const program = join(fileSandbox().tmpDir, `${name}.mjs`);
  await build({
    stdin: {
      contents: `import * as hooks from "./process-hooks.ts"; hooks.installProcessHooks(); ${setUp} ${TASKS}`,
      resolveDir: import.meta.dirname,
    },
    bundle: true,
    platform: "node",
    format: "esm",
    outfile: program,
  });
  await stop();
  return runProgram(fileSandbox(), [], { program });
}

it("makes a command fail, and prints only the message", async () => {
  // "done" is printed after both errors, so it proves that the process outlived them.
  expect(await runWithHooks("command", "")).toMatchObject({
    code: 1,
    stdout: "done",
    stderr: "first\nsecond\n",
  });
});

it("keeps a service running, and prints where the error came from", async () => {
  const { code, stdout, stderr } = await runWithHooks("service", "hooks.surviveErrors();");
  expect({ code, stdout }).toEqual({ code: 0, stdout: "done" });
  expect(stderr).toMatch(/^\[uncaughtException\] Error: first\n {4}at /);
  // Needs the m flag, because this line comes after the first error's stack.
  expect(stderr).toMatch(/^\[unhandledRejection\] Error: second\n {4}at /m);
});
