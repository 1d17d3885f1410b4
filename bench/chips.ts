/*
 * Measures two things that building a chip needs: the state of its draft, and the text of a long
 * session. The draft is compared with reading the same files in turn, the session with reading its
 * file by lines. A third measurement watches the event loop of this very process during the
 * session read, as the server code is called here directly and not through a started server.
 */
import { createReadStream, mkdirSync, writeFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { createInterface } from "node:readline";
import { BUILD_YOUR_OWN } from "../common/cowork/build-your-own.js";
import { createServerContext } from "../server/boot/create-server-context.js";
import { draftPackage } from "../server/cowork/chips/build/draft-state.js";
import { readSessionText } from "../server/cowork/chips/build/read-session.js";
import { loadConfig } from "../server/store/config.js";
import { compareTimes, type Measured, median, type Row } from "./measure.js";
import { withSite } from "./site.js";

const FILES = 199;
const FILE_BYTES = 10_000;
const SESSION_BYTES = 60_000_000;
const RUNS = 15;

function writePackage(workspace: string): string[] {
  const folder = join(workspace, "output/chip");
  // Creates the chip folder along with its subfolder, so the writes below find both.
  mkdirSync(join(folder, "skill"), { recursive: true });
  const manifest = { id: "plan", label: "Plan", family: "marketing", description: "Plans.", tools: [] };
  const files = { "chip.json": JSON.stringify(manifest), "skill/SKILL.md": "Plan it." };
  // "Words. " has 7 characters and repeat drops the fraction of 1,428.57, so each note holds 9,996
  // bytes.
  const notes = Array.from({ length: FILES }, (_, at) => [
    `skill/${at}.md`,
    "Words. ".repeat(FILE_BYTES / 7),
  ]);
  return [...Object.entries(files), ...notes].map(([name = "", text = ""]) => {
    writeFileSync(join(folder, name), text);
    return join(folder, name);
  });
}

/** Measures reading a chip's draft, because the page asks for it every few seconds. */
function draft(): Promise<Measured> {
  return withSite(async ({ sandbox }) => {
    const ctx = createServerContext(await loadConfig());
    const workspace = join(sandbox.root, "workspace");
    const files = writePackage(workspace);
    // The item created next is linked to this same project and card. draftPackage gets only the
    // item's id, so the link and this session are its way to the workspace; all three must agree.
    await (await ctx.getSessionManager("site")).create("1a2b3c", workspace);
    const { id: itemId } = await (await ctx.getCoworkerStore()).create({
      type: "chat",
      title: "Build Your Own",
      input: { chipId: BUILD_YOUR_OWN },
      links: { boardProjectSlug: "site", boardCardId: "1a2b3c" },
    });
    return compareTimes(
      RUNS,
      async () => {
        // Awaits each file before the next, so this side gains nothing from parallel reads.
        for (const file of files) await readFile(file, "utf8");
      },
      async () => {
        const state = await draftPackage(ctx, { itemId });
        // A draft that fails early would look fast, so it ends the measurement.
        if (!state.ok) throw new Error(state.problem);
      },
    );
  });
}

/** Writes a conversation that consists mostly of tool output, like real ones. */
function writeSession(path: string): void {
  // The line break ends each record, so the turns can be joined and repeated and still hold one
  // JSON value per line.
  const turn = (role: string, content: unknown) =>
    `${JSON.stringify({ type: role, message: { role, content } })}\n`;
  const words = "First the cart, then the till. ";
  const lines = [
    turn("user", words.repeat(10)),
    turn("assistant", [{ type: "text", text: words.repeat(30) }]),
    turn("user", [{ type: "tool_result", content: `${words}\n`.repeat(400) }]),
  ].join("");
  // The three turns come to about 14,700 characters, roughly nine tenths of them tool output. That
  // makes some 4,000 copies, and repeat drops the fraction, so the file ends with a whole line
  // just below 60 MB.
  writeFileSync(path, lines.repeat(SESSION_BYTES / lines.length));
}

function withSession(work: (path: string) => Promise<Measured>): Promise<Measured> {
  return withSite(({ sandbox }) => {
    const path = join(sandbox.root, "session.jsonl");
    writeSession(path);
    return work(path);
  });
}

const session = () =>
  withSession((path) =>
    compareTimes(
      5,
      async () => {
        // The empty body drops each line unparsed, so this side pays for reading and splitting
        // alone.
        for await (const _line of createInterface({ input: createReadStream(path) }));
      },
      () => readSessionText(path).then(() => undefined),
    ),
  );

const stopForSession = () =>
  withSession(async (path) => {
    const stops = [];
    for (let round = 0; round < 5; round++) {
      // A new monitor for each round keeps the longest delay of one read from showing up in the
      // next.
      const delays = monitorEventLoopDelay({ resolution: 1 });
      delays.enable();
      await readSessionText(path);
      delays.disable();
      // The monitor counts in nanoseconds: 12,000,000 becomes 12 ms.
      stops.push(delays.max / 1e6);
    }
    return { ours: median(stops) };
  });

export const chipRows: Row[] = [
  {
    path: `the state of a chip's draft, ${FILES + 1} files`,
    tool: "reading the same files one by one",
    unit: "ms",
    aim: { times: 1.5 },
    measure: draft,
  },
  {
    path: "a conversation of 60 MB, read for a chip",
    tool: "reading the file by lines",
    unit: "ms",
    aim: { times: 2 },
    measure: session,
  },
  {
    path: "longest stop while it is read for a chip",
    tool: "",
    unit: "ms",
    aim: { atMost: 50 },
    measure: stopForSession,
  },
];
