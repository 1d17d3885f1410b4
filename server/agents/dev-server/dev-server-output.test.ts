import { describe, expect, it } from "vitest";
import { addressesIn } from "./find-address.js";
import { readRunCommand } from "./find-run-command.js";
import { lowestPort } from "./listening-ports.js";
import { appendToLog, LineReader } from "./run-state.js";

describe("the address in a line of output", () => {
  it.each([
    ["(see http://localhost:5173/).", "http://localhost:5173/", null],
    [
      "https://docs.example.test or http://127.0.0.1:3000",
      "http://127.0.0.1:3000",
      "https://docs.example.test",
    ],
    ["'http://[::]:8000/' and http://0.0.0.0:8000", "http://[::]:8000/", null],
    ["http://localhost", "http://localhost", null],
    ["http://localhost.example.test:80/", null, "http://localhost.example.test:80/"],
    ["http:// and http://localhost:<port>", null, null],
  ])("%s", (line, local, foreign) => {
    expect(addressesIn(line)).toEqual({ local, foreign });
  });
});

it("joins pieces to lines, without colours", () => {
  const reader = new LineReader();
  const pieces = ["ready\r\n\x1b[3", "6mhttp://localhost:51", "73\x1b[39m\nand", " on"];
  expect([...pieces.flatMap((piece) => reader.read(piece)), ...reader.end()]).toEqual([
    "ready",
    "http://localhost:5173",
    "and on",
  ]);
});

it("keeps the newest lines of the log", () => {
  const log: string[] = [];
  appendToLog(log, ["", "  "]);
  for (let line = 1; line <= 400; line += 1) appendToLog(log, [`line ${line}`]);
  expect([log.length, log[0], log.at(-1)]).toEqual([300, "line 101", "line 400"]);
});

it("returns the lowest port that isn't a debugger's", () => {
  const row = (address: string) => `node 12 me 20u IPv4 0t0 TCP ${address} (LISTEN)\n`;
  expect(lowestPort(row("127.0.0.1:9229") + row("*:8080") + row("[::1]:3000"))).toBe(3000);
  expect(lowestPort(row("127.0.0.1:9229"))).toBeNull();
});

it.each([
  ['{"command": " npm run dev ", "expectedUrl": "", "install": 1}', "npm run dev"],
  ['{"command": " "}', null],
  ['{"command": null}', null],
  ["No idea.", null],
])("reads the agent's answer %s", (answer, command) => {
  expect(readRunCommand(answer)).toEqual(command && { command, expectedUrl: null, install: null });
});
