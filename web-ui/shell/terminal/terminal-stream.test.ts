/*
 * Checks that `TerminalStream` ends up showing what the server's terminal has printed, even if
 * frames and answers are late, lost or out of step. A simulated world prints text, sends it as
 * frames and answers the stream's questions. Seeded random steps decide what moves next, and the
 * emulator turns a screen marker back into the output it covers, so that the final texts can be
 * compared. The later tests drive the stream by hand and record its calls: for a flood of output,
 * a disturbed history request, and output that counts as live or not.
 */
import { describe, expect, it } from "vitest";
import { type TerminalAnswer, type TerminalQuestion, TerminalStream } from "./terminal-stream.js";

type Frame = { data: string; offset: number } | "reset";

/**
 * Small enough that a random run can print more, so that some questions come too late for a
 * continuation and get a screen instead.
 */
const KEPT_CHARS = 300;

/** A terminal as the server keeps it: its newest output, and a screen that lags a little behind. */
class FakeTerminal {
  output = "";
  private read = 0;

  constructor(readonly run: string) {}

  print(text: string): Frame {
    this.output += text;
    // The offset is the position after the text, so a frame covers `offset - data.length` up to
    // `offset`.
    return { data: text, offset: this.output.length };
  }

  readSome(chars: number): void {
    this.read = Math.min(this.output.length, this.read + chars);
  }

  answer({ offset, kind }: TerminalQuestion, alive: boolean): TerminalAnswer {
    const total = this.output.length;
    // With 500 characters printed, offsets 201 to 500 are continued, and 200 gets a screen. Offset
    // 0 gets a screen however little was printed.
    const isKept = offset > Math.max(0, total - KEPT_CHARS) && offset <= total;
    if (isKept) return { data: this.output.slice(offset), offset: total, run: this.run, alive };
    const screen = `«${this.run}:${kind === "history" ? "back" : this.read}»`;
    // Reports the position that the screen has reached, not the end of the output. The stream has
    // to notice that the rest is still missing.
    return { data: screen, offset: this.read, run: this.run, alive };
  }
}

/** Knows which output a screen stands for, so that each character can be compared. */
class FakeEmulator {
  text = "";
  isBack = false;
  private unread: number[] = [];

  constructor(private readonly terminals: FakeTerminal[]) {}

  replace(screen: string): void {
    const [, run, length] = /^«(.*):(.*)»$/.exec(screen) ?? [];
    const output = this.terminals.find((terminal) => terminal.run === run)?.output;
    // An unknown run gives a text that no terminal has printed, so the comparison at the end fails
    // visibly.
    this.text = output?.slice(0, Number(length)) ?? `unknown screen ${screen}`;
    this.isBack = false;
  }

  append(text: string): void {
    this.text += text;
    // `replace` leaves this list alone, because the stream also goes on counting appended
    // characters across a new screen.
    this.unread.push(text.length);
  }

  takeUnread(): number {
    return this.unread.shift() ?? 0;
  }
}

/**
 * The same seed gives the same run, so a failure can be repeated. Results go from 0 to `below -
 * 1`: seed 1 first gives a state of 1,103,527,590, about 0.514 of the range, so `random(40)` is
 * 20.
 */
function randomNumbers(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    state = (state * 1_103_515_245 + 12_345) % 2_147_483_648;
    return Math.floor((state / 2_147_483_648) * below);
  };
}

/** Creates a terminal, a view and an unreliable connection, with everything that is on its way between them. */
function openWorld(seed: number) {
  const random = randomNumbers(seed);
  const terminals = [new FakeTerminal("run1")];
  const emulator = new FakeEmulator(terminals);
  /** Requests without an answer, and answers that aren't delivered yet. */
  const asked: TerminalQuestion[] = [];
  // Answers are fixed when the server gives them, but arrive in a later step. Frames, cuts and
  // restarts can come in between.
  const answers: { question: TerminalQuestion; answer: TerminalAnswer }[] = [];
  let frames: Frame[] = [];
  let isOpen = false;
  let isAlive = true;
  let printed = 0;

  const stream = new TerminalStream({
    ask: (question) => asked.push(question),
    replace: ({ data }) => emulator.replace(data),
    append: (text) => emulator.append(text),
    showHistory: () => {
      emulator.isBack = true;
    },
  });
  const terminal = () => terminals.at(-1) ?? new FakeTerminal("none");
  // Without a connection the frame is lost, and only a later answer can bring its text.
  const send = (frame: Frame) => isOpen && frames.push(frame);

  const steps = {
    print() {
      if (!isAlive) return;
      printed += 1;
      // The argument is evaluated first, so the output grows even if nothing is sent. The counter
      // makes lost or doubled text show up: the twelfth print may be "12,12,12,".
      send(terminal().print(`${printed},`.repeat(1 + random(4))));
    },
    parse: () => terminal().readSome(random(40)),
    deliver() {
      const frame = frames.shift();
      if (frame === "reset") stream.restart();
      else if (frame) stream.takeFrame(frame);
    },
    answer() {
      // A random position lets requests overtake each other. If none is waiting, `splice` returns
      // an empty list and the step does nothing.
      const [question] = asked.splice(random(asked.length), 1);
      if (question) answers.push({ question, answer: terminal().answer(question, isAlive) });
    },
    settle() {
      const [settled] = answers.splice(random(answers.length), 1);
      if (settled) stream.takeAnswer(settled.question, settled.answer);
    },
    fail() {
      const [question] = asked.splice(random(asked.length), 1);
      if (question) stream.takeFailure(question);
    },
    draw: () => stream.noteParsed(emulator.takeUnread()),
    poll: () => stream.poll(),
    open() {
      if (isOpen) return;
      isOpen = true;
      stream.opened();
    },
    cut() {
      isOpen = false;
      // Frames on their way are lost, but questions and answers stay, so an answer can still
      // arrive after the cut.
      frames = [];
      stream.closed();
    },
    resize: () => send("reset"),
    end() {
      isAlive = false;
    },
    restart() {
      // Positions start at 0 again. If the connection is closed, no reset arrives, and the stream
      // learns of the new program from the `run` in an answer.
      terminals.push(new FakeTerminal(`run${terminals.length + 1}`));
      isAlive = true;
      send("reset");
    },
    readBack: () => stream.readBack(),
    return: () => stream.endReadBack(),
  };

  return {
    stream,
    emulator,
    steps,
    random,
    /** Stops all new events, and delivers everything that is on its way. */
    settleAll() {
      // Must come first, because the stream shows no output while the user reads back.
      steps.return();
      steps.open();
      for (let round = 0; round < 60; round += 1) {
        terminal().readSome(Number.POSITIVE_INFINITY);
        while (frames.length > 0) steps.deliver();
        while (asked.length > 0) steps.answer();
        while (answers.length > 0) steps.settle();
        steps.draw();
        // Polls in rounds 0, 10 and so on up to 50. The last nine rounds only finish what is under
        // way, so a question left at the end means that the stream keeps asking.
        if (round % 10 === 0) steps.poll();
      }
      return { asked: asked.length, text: emulator.text, output: terminal().output };
    },
  };
}

/** Each step is listed as often as it should happen. */
const STEPS = [
  ...["print", "print", "print", "print", "print", "deliver", "deliver", "deliver", "deliver", "deliver"],
  ...["parse", "parse", "answer", "answer", "answer", "settle", "settle", "settle", "draw", "draw", "poll"],
] as const;
const DISTURBANCES = [
  "open",
  "open",
  "cut",
  "resize",
  "fail",
  "end",
  "restart",
  "readBack",
  "return",
] as const;

describe("a view of a terminal", () => {
  it("shows the same as an undisturbed reader, in whatever order everything arrives", () => {
    for (let seed = 1; seed <= 3_000; seed += 1) {
      const world = openWorld(seed);
      world.stream.restart();
      for (let step = 0; step < 150; step += 1) {
        // In some runs there are hardly any disturbances, in others they are constant.
        const isCalm = world.random(40) > seed % 30;
        // If `seed % 30` is 0, 39 of 40 draws are calm. If it is 29, only the 10 draws from 30 to
        // 39 are.
        const names = isCalm ? STEPS : DISTURBANCES;
        world.steps[names[world.random(names.length)] ?? "print"]();
      }
      const { text, output, asked } = world.settleAll();
      // The seed is on both sides only so that a failure names it.
      expect({ seed, text, asked }).toEqual({ seed, text: output, asked: 0 });
      // From there, the view continues without another request.
      world.steps.restart();
      world.settleAll();
      world.steps.print();
      world.steps.deliver();
      const now = world.settleAll();
      expect({ seed, text: now.text }).toEqual({ seed, text: now.output });
    }
  });

  it("drops output that is too much for the page, and then shows the current screen", () => {
    const calls: string[] = [];
    const questions: TerminalQuestion[] = [];
    const stream = new TerminalStream({
      ask: (question) => questions.push(question),
      replace: ({ data }) => calls.push(data),
      append: (text) => calls.push(`${text.length}`),
      showHistory: () => undefined,
    });
    stream.restart();
    const answer = (data: string, offset: number) => {
      const question = questions.pop();
      if (question) stream.takeAnswer(question, { data, offset, run: "a", alive: true });
    };
    answer("screen", 0);
    const piece = "x".repeat(250_000);
    for (let sent = 1; sent <= 40; sent += 1) stream.takeFrame({ data: piece, offset: sent * piece.length });
    // Four pieces make exactly 1,000,000 waiting characters, which is still allowed. The fifth is
    // written too, but exceeds the limit, so the other 35 are dropped.
    expect(calls).toEqual(["screen", ...Array(5).fill("250000")]);
    expect(questions).toEqual([]);
    // The screen is requested only when all five pieces are processed, not as soon as the count is
    // below the limit.
    for (let read = 0; read < 5; read += 1) stream.noteParsed(piece.length);
    expect(questions).toMatchObject([{ kind: "screen", offset: 0 }]);
    answer("later screen", 10_000_000);
    stream.takeFrame({ data: "ab", offset: 10_000_002 });
    expect(calls.slice(-2)).toEqual(["later screen", "2"]);
  });

  it.each([
    ["a new connection", (stream: TerminalStream) => stream.opened()],
    ["a gap in the output", (stream: TerminalStream) => stream.takeFrame({ data: "yz", offset: 26 })],
    ["another window's size", (stream: TerminalStream) => stream.restart()],
  ])("shows the history that the user has requested, despite %s", (_, disturb) => {
    const histories: string[] = [];
    const questions: TerminalQuestion[] = [];
    const stream = new TerminalStream({
      ask: (question) => questions.push(question),
      replace: () => undefined,
      append: () => undefined,
      showHistory: (text) => histories.push(text),
    });
    const answer = (data: string, offset: number) => {
      const question = questions.pop();
      if (question) stream.takeAnswer(question, { data, offset, run: "a", alive: true });
    };
    stream.opened();
    answer("ab", 2);
    stream.readBack();
    disturb(stream);
    // Answers the newest question. If the disturbance had asked another one, that one would get
    // this text and no history would show.
    answer("history", 26);
    expect(histories).toEqual(["history"]);
    stream.endReadBack();
    expect(questions).toMatchObject([{ kind: "screen" }]);
  });

  it.each([
    ["a frame", true, (stream: TerminalStream) => stream.takeFrame({ data: "cd", offset: 4 }), []],
    ["what a poll brings while frames come", true, (stream: TerminalStream) => stream.poll(), ["cd"]],
    ["what a poll brings without a connection", false, closeAndPoll, ["cd"]],
    ["what was missed during a cut", false, (stream: TerminalStream) => stream.opened(), ["cd"]],
  ])("lets %s write to the clipboard: %s", (_, isLive, bring, answers) => {
    const live: boolean[] = [];
    const questions: TerminalQuestion[] = [];
    const stream = new TerminalStream({
      ask: (question) => questions.push(question),
      replace: () => undefined,
      append: (_text, isLive) => live.push(isLive),
      showHistory: () => undefined,
    });
    const answer = (data: string, offset: number) => {
      const question = questions.pop();
      if (question) stream.takeAnswer(question, { data, offset, run: "a", alive: true });
    };
    stream.opened();
    answer("ab", 2);
    bring(stream);
    for (const data of answers) answer(data, 4);
    // The first answer replaces the screen, so the only `append` is the one that `bring` causes.
    expect(live).toEqual([isLive]);
  });
});

/**
 * The stream checks the connection when the answer arrives, so the same poll that is live in the
 * case above isn't here.
 */
function closeAndPoll(stream: TerminalStream): void {
  stream.closed();
  stream.poll();
}
