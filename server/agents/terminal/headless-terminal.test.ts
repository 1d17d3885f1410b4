import { Unicode11Addon } from "@xterm/addon-unicode11";
import headless, { type Terminal } from "@xterm/headless";
import { describe, expect, it } from "vitest";
import { createHeadlessTerminal } from "./headless-terminal.js";

const COLS = 40;
const ROWS = 10;

/** Returns what a user sees after this output, as drawn by an emulator that uses none of our code. */
const view = (...output: string[]) => viewIn({ cols: COLS, rows: ROWS }, ...output);

async function viewIn(size: { cols: number; rows: number }, ...output: string[]) {
  const terminal = new headless.Terminal({
    allowProposedApi: true,
    ...size,
    scrollback: 10_000,
  });
  terminal.loadAddon(new Unicode11Addon());
  terminal.unicode.activeVersion = "11";
  for (const text of output) await new Promise<void>((resolve) => terminal.write(text, resolve));
  const { active } = terminal.buffer;
  return {
    rows: Array.from({ length: active.length }, (_, row) => rowOf(terminal, row)),
    cursor: [active.cursorX, active.cursorY],
    type: active.type,
    modes: terminal.modes,
  };
}

/** Returns a row's characters with their colours. Spaces at its end only count if they are coloured. */
function rowOf(terminal: Terminal, row: number): string {
  const line = terminal.buffer.active.getLine(row);
  const cells = Array.from({ length: terminal.cols }, (_, column) => {
    const cell = line?.getCell(column);
    if (!cell || cell.getWidth() === 0) return "";
    const characters = cell.getChars() || " ";
    const foreground = characters === " " ? "" : cell.getFgColor();
    const style = `${foreground}/${cell.getBgColor()}`;
    return style === "/-1" || style === "-1/-1" ? characters : `${characters}{${style}}`;
  });
  return cells.join("").trimEnd();
}

/**
 * Returns random output like that of programs that redraw parts of the screen: colours, cursor moves, scroll regions,
 * modes and wide characters.
 */
function randomOutput(seed: number, length: number): string {
  let state = seed;
  const below = (limit: number) => {
    state = (state * 1_103_515_245 + 12_345) % 2_147_483_648;
    return Math.floor((state / 2_147_483_648) * limit);
  };
  let isAlternate = false;
  const switchScreen = () => {
    isAlternate = !isAlternate;
    return `\x1b[m\x1b[?1049${isAlternate ? "h" : "l"}`;
  };
  const makers = [
    () => "word ".repeat(below(12)),
    () => "─".repeat(COLS),
    () => "✅ 漢字 ❯",
    () => `\x1b[m${"\r\n".repeat(1 + below(3))}`,
    () => `\x1b[${1 + below(ROWS)}H\x1b[K`,
    () => `\x1b[${1 + below(ROWS)}d`,
    () => `\x1b[38;5;${below(256)}m`,
    () => `\x1b[48;2;${below(256)};0;9m`,
    () => "\x1b[m",
    () => `\x1b[${1 + below(4)};${6 + below(5)}r`,
    () => "\x1b[r",
    () => `\x1b[${below(3)}${"LMST"[below(4)]}`,
    () => (below(4) === 0 ? switchScreen() : "\x1b[?25l"),
    () => "\x1b[?25h",
    () => (below(4) === 0 ? "\x1b[?6h" : "\x1b[?6l"),
    () => "\x1b]0;a title\x07",
    () => "\x1b[?1006h\x1b[?1002h",
  ];
  return `${Array.from({ length }, () => makers[below(makers.length)]?.() ?? "").join("")}\x1b[H`;
}

describe("a snapshot", () => {
  it("is followed by the remaining output without a visible gap, wherever the output is cut", async () => {
    for (let seed = 1; seed <= 120; seed += 1) {
      const output = randomOutput(seed, 40);
      const cut = (seed * 37) % output.length;
      const terminal = createHeadlessTerminal(() => undefined, COLS, ROWS);
      terminal.feed(output.slice(0, cut));
      const asked = terminal.snapshot();
      terminal.feed(output.slice(cut));
      const { text, parsed } = await asked;
      terminal.dispose();
      expect({ seed, ...(await view(text, output.slice(parsed))) }).toEqual({
        seed,
        ...(await view(output)),
      });
    }
  });

  it.each([
    ["with a history that fills it", 100, { cols: COLS, rows: 3 * ROWS }],
    ["with a short history", ROWS + 4, { cols: COLS, rows: 3 * ROWS }],
    ["without a history", 3, { cols: COLS, rows: 3 * ROWS }],
    ["that is wider too", 100, { cols: 3 * COLS, rows: 3 * ROWS }],
  ])("loses no line in a view with more rows than the program's terminal, %s", async (_, count, size) => {
    const lines = Array.from({ length: count }, (_, at) => `line ${at} ${"long ".repeat(8)}end`);
    const output = lines.join("\r\n");
    const terminal = createHeadlessTerminal(() => undefined, COLS, ROWS);
    terminal.feed(output.slice(0, -20));
    const { text, parsed } = await terminal.snapshot();
    terminal.dispose();
    const rest = `${output.slice(parsed)}\r\nmore\r\nand more`;
    const { rows } = await viewIn(size, text, rest);
    expect(rows.join("")).toBe([...lines, "more", "and more"].join(""));
  });

  it("leaves out an unfinished sequence, and doesn't count it as parsed", async () => {
    const terminal = createHeadlessTerminal(() => undefined, COLS, ROWS);
    terminal.feed("text\x1b[38;5");
    const { text, parsed } = await terminal.snapshot();
    expect([(await view(text)).rows[0], parsed]).toEqual(["text", 4]);
    terminal.dispose();
  });

  it.each([
    ["a hidden cursor", "\x1b[?25l", "\x1b[?25l"],
    ["how the mouse is reported", "\x1b[?1000;1006h", "\x1b[?1006h"],
    ["the scroll region", "\x1b[3;7r", "\x1b[3;7r"],
  ])("contains %s until the terminal is reset", async (_, set, expected) => {
    const terminal = createHeadlessTerminal(() => undefined, COLS, ROWS);
    terminal.feed(set);
    expect((await terminal.snapshot()).text).toContain(expected);
    terminal.feed("\x1bc");
    expect((await terminal.snapshot()).text).not.toContain(expected);
    terminal.dispose();
  });
});

it.each([
  ["its kind", "\x1b[c", ["\x1b[?1;2c"]],
  ["where the cursor is", "ab\x1b[6n", ["\x1b[1;3R"]],
  ["a mode", "\x1b[?2004h\x1b[?2004$p", ["\x1b[?2004;1$y"]],
  ["the background", "\x1b]11;?\x07", ["\x1b]11;rgb:0a0a/0a0a/0a0a\x1b\\"]],
  [
    "foreground and background at once",
    "\x1b]10;?;?\x1b\\",
    ["\x1b]10;rgb:d4d4/d4d4/d4d4\x1b\\", "\x1b]11;rgb:0a0a/0a0a/0a0a\x1b\\"],
  ],
  [
    "numbered colours",
    "\x1b]4;1;?;110;?;255;?\x07",
    [
      "\x1b]4;1;rgb:cccc/0000/0000\x1b\\",
      "\x1b]4;110;rgb:8787/afaf/d7d7\x1b\\",
      "\x1b]4;255;rgb:eeee/eeee/eeee\x1b\\",
    ],
  ],
])("answers a program that asks for %s", async (_, question, expected) => {
  const replies: string[] = [];
  const terminal = createHeadlessTerminal((text) => replies.push(text), COLS, ROWS);
  terminal.feed(question);
  await terminal.drained();
  terminal.dispose();
  expect(replies).toEqual(expected);
});

it("reads only up to the screen's edge after it became narrower", async () => {
  const terminal = createHeadlessTerminal(() => undefined, 20, 2);
  terminal.feed("\x1b[?1049h\x1b[HInput     │·········");
  terminal.resize(10, 2);
  await terminal.drained();
  await new Promise(setImmediate);
  expect(terminal.screenText()).toBe("Input\n");
  terminal.feed("\x1b[H==========");
  expect((await terminal.snapshot()).text).not.toContain("·");
  terminal.dispose();
});

describe("a flood", () => {
  const lines = (count: number, text = "line", end = "\r\n") =>
    Array.from({ length: count }, (_, at) => `${text} ${at}${end}`).join("");
  /**
   * Cut the output into pieces of an odd size, because a pseudo-terminal also cuts sequences and line ends anywhere.
   */
  const PIECE_CHARS = 4_093;
  const piecesOf = (output: string) => output.match(new RegExp(`[\\s\\S]{1,${PIECE_CHARS}}`, "g")) ?? [];

  it.each([
    ["of plain lines", `before\r\n${lines(40_000)}$ `],
    [
      "of colours, one of which stays",
      `${lines(15_000)}\x1b[1;35m${lines(25_000, "\x1b[42mgreen\x1b[K\x1b[49m")}violet`,
    ],
    ["that takes its colours back", `\x1b[7m${lines(40_000, "\x1b[31mred\x1b[m")}plain`],
    ["that moves the cursor at last", `${lines(40_000)}\x1b[4A\x1b[2Kabove\x1b[5;3r${lines(30)}`],
    ["that comes in two", `${lines(25_000)}\x1b[3Aabove\r\n${lines(25_000)}`],
    ["without carriage returns", lines(40_000, "stair", "\n")],
    ["in a scroll region", `\x1b[3;7r${lines(40_000)}`],
    ["below a scroll region", `\x1b[3;7r\x1b[9H${lines(15_000, "a longer text")}${lines(25_000, "x")}`],
    [
      "with a mode set by a sequence that comes in two pieces",
      `${lines(12_000).slice(0, 30 * PIECE_CHARS - 2)}\x1b[?1000h\r\n${lines(28_000)}`,
    ],
    ["on the alternate screen", `${lines(20)}\x1b[?1049h${lines(40_000)}`],
    ["that leaves the alternate screen", `${lines(20)}\x1b[?1049h${lines(9_000)}\x1b[?1049l${lines(40_000)}`],
    ["shorter than the history", `${lines(12_000)}\x1b[H\x1b[2J\x1b[3J${lines(9_000)}`],
  ])("%s leaves the same screen and history as slow output", async (_, output) => {
    const terminal = createHeadlessTerminal(() => undefined, COLS, ROWS);
    const pieces = piecesOf(output);
    const middle = Math.floor(pieces.length * 0.7);
    for (const piece of pieces.slice(0, middle)) terminal.feed(piece);
    const asked = terminal.snapshot();
    for (const piece of pieces.slice(middle)) terminal.feed(piece);
    const { text, parsed } = await asked;
    await terminal.drained();
    const whole = await view(output);
    expect(await view(terminal.serialize())).toEqual(whole);
    expect(await view(text, output.slice(parsed))).toEqual(whole);
    terminal.dispose();
  });

  it("is drawn for the size that the terminal had at that time", async () => {
    const output = lines(40_000, "a line that needs two rows of a narrow terminal");
    const terminal = createHeadlessTerminal(() => undefined, 2 * COLS, ROWS);
    for (const piece of piecesOf(output)) terminal.feed(piece);
    terminal.resize(COLS, ROWS);
    terminal.feed("x".repeat(COLS + 1));
    await terminal.drained();
    expect(terminal.screenText().split("\n").slice(-2)).toEqual(["x".repeat(COLS), "x"]);
    terminal.dispose();
  });

  it.each([
    ["at once", Number.POSITIVE_INFINITY],
    ["no faster than it could be read", 8],
  ])("that comes %s is mostly skipped, and queries in it are answered at once", async (_, piecesInTurn) => {
    const replies: string[] = [];
    const terminal = createHeadlessTerminal((text) => replies.push(text), COLS, ROWS);
    let read = 0;
    terminal.onParsed = () => {
      read += 1;
    };
    const pieces = piecesOf(lines(400_000));
    for (const [at, piece] of pieces.entries()) {
      terminal.feed(piece);
      if (at % piecesInTurn === 0) await new Promise((resolve) => setTimeout(resolve));
    }
    terminal.feed("\x1b[6n");
    await terminal.drained();
    expect(replies).toEqual([`\x1b[${ROWS};1R`]);
    expect(read).toBeLessThan(pieces.length / 10);
    terminal.dispose();
  });

  it("is shown from time to time while it continues, and at its end", async () => {
    const terminal = createHeadlessTerminal(() => undefined, COLS, ROWS);
    let round = 0;
    const flow = () => terminal.feed(lines(2_000, `round ${round++}`));
    for (let count = 0; count < 20; count++) flow();
    const flowing = setInterval(flow, 10);
    const roundOnScreen = () => Number(/round (\d+)/.exec(terminal.screenText())?.[1] ?? 0);
    await expect.poll(roundOnScreen, { timeout: 30_000 }).toBeGreaterThan(30);
    clearInterval(flowing);
    await expect.poll(roundOnScreen).toBe(round - 1);
    terminal.dispose();
  });
});

it("doesn't keep callers waiting if it's closed during a flood", async () => {
  const terminal = createHeadlessTerminal(() => undefined, COLS, ROWS);
  terminal.feed("line\r\n".repeat(200_000));
  const waiting = Promise.all([terminal.drained(), terminal.snapshot()]);
  terminal.dispose();
  await waiting;
});
