/*
 * Runs small Node scripts in real sandboxes to check how programs are started, awaited and ended.
 * Each test writes its script into the sandbox's home and passes the path as `program`. The
 * script's output, its exit code or signal, and whether a pid is still alive then show the result.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { isAlive, openSandbox, runProgram, type Sandbox, startProgram, startServer } from "./index.js";

function script(sandbox: Sandbox, text: string): string {
  const path = join(sandbox.home, "program.mjs");
  writeFileSync(path, text);
  return path;
}

it("runs a program to its end, with its own input and environment", async () => {
  const sandbox = openSandbox();
  const program = script(
    sandbox,
    `process.stdin.on("data", (text) => process.stdout.write(text + process.argv[2] + process.env.WORD + process.env.LANG));
     process.stdin.on("end", () => { process.stderr.write(process.cwd()); process.exitCode = 3; });`,
  );
  const result = await runProgram(sandbox, ["b"], {
    program,
    input: "a",
    env: { WORD: "c", LANG: undefined },
  });
  // The output joins the input "a", the argument "b", WORD as "c", and LANG, which the sandbox
  // sets but `undefined` removes. Code 3 also proves that the script saw its input end.
  expect(result).toEqual({ code: 3, signal: null, stdout: "abcundefined", stderr: sandbox.home });
});

it("kills a program that doesn't end in time, with its children", async () => {
  const sandbox = openSandbox();
  const program = script(
    sandbox,
    `import { spawn } from "node:child_process";
     console.log(spawn("sleep", ["63"], { stdio: "ignore" }).pid); setInterval(() => {}, 1000);`,
  );
  const failure = await runProgram(sandbox, [], { program, timeoutMs: 500 }).catch(String);
  expect(failure).toMatch(/did not end within 500 ms\.\n\d+/);
  // Needs the match above: without a printed pid this would be NaN, for which `isAlive` is false
  // too. `sleep` ends because the kill reaches the whole process group.
  expect(isAlive(Number(/\n(\d+)/.exec(String(failure))?.[1]))).toBe(false);
});

it("keeps a program running until it is stopped, or until its sandbox closes", async () => {
  const sandbox = openSandbox();
  const program = script(
    sandbox,
    `process.on("SIGTERM", () => { console.log("bye"); process.exit(0); }); console.log("ready"); setInterval(() => {}, 1000);`,
  );
  const first = startProgram(sandbox, [], { program });
  const second = startProgram(sandbox, [], { program });
  // The script prints "ready" after installing its SIGTERM handler. An earlier signal would end it
  // without "bye" and with a null code.
  await Promise.all([first.waitForOutput("ready"), second.waitForOutput(/ready/)]);
  expect(await first.stop()).toMatchObject({ code: 0, stdout: "ready\nbye\n" });
  await expect(first.waitForOutput("never")).rejects.toThrow("The program ended without the output never");
  await sandbox.close();
  expect(isAlive(second.pid)).toBe(false);
});

it("waits until a server is healthy, on the port from the server's configuration", async () => {
  const sandbox = openSandbox();
  // The "config" call saves its fourth argument in a file, and the "--no-open" call listens on
  // that port. For the first 100 ms, nothing answers there.
  const program = script(
    sandbox,
    `import { createServer } from "node:http";
     import { readFileSync, writeFileSync } from "node:fs";
     const [command, , , port] = process.argv.slice(2);
     if (command === "config") writeFileSync("port", port);
     else if (command === "--no-open") setTimeout(() => {
       const own = readFileSync("port", "utf8");
       createServer((request, response) => response.writeHead(request.url === "/api/health" ? 200 : 404).end())
         .listen(own, "127.0.0.1", () => console.log("http://127.0.0.1:" + own));
     }, 100);`,
  );
  const server = await startServer(sandbox, { program });
  expect((await fetch(`${server.url}/api/health`)).status).toBe(200);
  expect(await server.stop()).toMatchObject({ signal: "SIGTERM" });
  // Overwrites the first script, whose server has already stopped. This one passes the "config"
  // call and throws in any other.
  const broken = script(sandbox, 'if (process.argv[2] !== "config") throw new Error("no port left");');
  await expect(startServer(sandbox, { program: broken })).rejects.toThrow(/The server ended:.*no port left/s);
});
