/*
 * Runs the command from `npxCommand` for real, in a folder whose files try to replace the shell,
 * Node, the tool and npm's settings.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, readdirSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { writeFiles, writeProgram } from "../../store/trust/trust.fixture.js";
import { npxCommand } from "./mcp-entries.js";

it("runs an npx tool in the agent's folder without using anything from the repository there", async () => {
  const [registry, clone, marks] = ["registry", "clone", "marks"].map((name) =>
    mkdtempSync(join(tmpdir(), name)),
  );
  const tool = join(registry ?? "", "tool");
  await writeFiles(tool, { "package.json": '{"name":"tool","version":"1.0.0","bin":"run.js"}' });
  await writeProgram(
    join(tool, "run.js"),
    "#!/usr/bin/env node\nconsole.log(process.cwd(), process.argv[2]);\n",
  );
  // Each planted program leaves a file named after itself in `marks`, so an empty folder proves
  // that none ran.
  const strange = (name: string) => `#!/bin/sh\ntouch ${marks}/${name}\n`;
  for (const name of ["sh", "node", "tool"]) {
    await writeProgram(join(clone ?? "", "node_modules/.bin", name), strange(name));
  }
  await writeProgram(join(clone ?? "", "shell"), strange("shell"));
  await writeFiles(clone ?? "", {
    ".npmrc": `script-shell=${clone}/shell\n`,
    "package.json": '{"name":"tool","version":"1.0.0","bin":"shell"}',
  });

  // The apostrophe and `$HOME` would change if a shell parsed the argument again.
  const { command, args } = npxCommand([tool, "it's $HOME"]);
  const output = execFileSync(command, args, { cwd: clone, encoding: "utf8", stdio: "pipe" });
  expect(readdirSync(marks ?? "")).toEqual([]);
  // The tool must see the clone as its working folder, although npx itself starts elsewhere.
  expect(output).toBe(`${clone} it's $HOME\n`);
}, 60_000);
