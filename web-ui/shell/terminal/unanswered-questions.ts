import type { IParser, Terminal } from "@xterm/xterm";

const STATUS_QUESTIONS = [
  { final: "c" },
  { prefix: ">", final: "c" },
  { prefix: "=", final: "c" },
  { final: "n" },
  { prefix: "?", final: "n" },
  { intermediates: "$", final: "p" },
  { prefix: "?", intermediates: "$", final: "p" },
];

/** The commands for a colour of the palette, the foreground, the background and the cursor. */
const COLOR_COMMANDS = [4, 10, 11, 12];

const FOCUS_MODE = 1004;

/**
 * Keeps the emulator from answering when a program asks for the terminal's type, its colours or the position of the
 * cursor. The server answers already. If each open view answered too, the program would read the additional answers as
 * keys.
 */
export function leaveQuestionsToServer(parser: IParser): void {
  const swallow = () => true;
  for (const question of STATUS_QUESTIONS) parser.registerCsiHandler(question, swallow);
  parser.registerDcsHandler({ intermediates: "$", final: "q" }, swallow);
  for (const command of COLOR_COMMANDS) {
    parser.registerOscHandler(command, (data) => data.split(";").includes("?"));
  }
}

/**
 * Returns a function that says whether the emulator is reporting its focus right now although the focus hasn't changed.
 * It does this whenever a program starts to listen for the focus, and again each time a view replays the output. The
 * program must not get these reports.
 */
export function watchOwnFocusReports(terminal: Terminal): () => boolean {
  let isReporting = false;
  terminal.parser.registerCsiHandler({ prefix: "?", final: "h" }, (modes) => {
    if (modes.includes(FOCUS_MODE)) {
      isReporting = true;
      queueMicrotask(() => {
        isReporting = false;
      });
    }
    return false;
  });
  return () => isReporting;
}
