import { Unicode11Addon } from "@xterm/addon-unicode11";
import { Terminal } from "@xterm/xterm";
import { ScreenSerializer } from "../../../common/terminal/serialize-screen.js";

const SCROLLBACK_LINES = 5_000;

interface ReplayOptions {
  cols: number;
  rows: number;
  /** For tests without the real emulator. */
  createEmulator?: (cols: number, rows: number) => Terminal;
  createSerializer?: (emulator: Terminal) => { serialize(): { text: string } };
}

/**
 * Returns the final screen of a long output, with the lines that scrolled away, so that the user doesn't see a megabyte
 * of redraws pass by.
 */
export async function serializeForReplay(output: string, options: ReplayOptions): Promise<string> {
  if (output === "") return "";
  const {
    createEmulator = createUnseenEmulator,
    createSerializer = (emulator) => new ScreenSerializer(emulator),
  } = options;
  const emulator = createEmulator(atLeastOne(options.cols || 80), atLeastOne(options.rows || 24));
  try {
    const serializer = createSerializer(emulator);
    await new Promise<void>((done) => emulator.write(output, done));
    return serializer.serialize().text;
  } finally {
    emulator.dispose();
  }
}

const atLeastOne = (count: number) => Math.max(1, Math.trunc(count));

/** Creates an emulator that is never opened, so it draws nothing. */
function createUnseenEmulator(cols: number, rows: number): Terminal {
  const emulator = new Terminal({ allowProposedApi: true, cols, rows, scrollback: SCROLLBACK_LINES });
  emulator.loadAddon(new Unicode11Addon());
  emulator.unicode.activeVersion = "11";
  return emulator;
}
