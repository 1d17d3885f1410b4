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

/** Any colour of the palette, foreground, background, cursor. */
const COLOR_COMMANDS = [4, 10, 11, 12];

const FOCUS_MODE = 1004;

/**
 * Programs ask their terminal for its kind, its colours or the cursor's place. The server answers; if each open view
 * did so too, the program would read the others' answers as keys.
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
 * The emulator reports its focus whenever a program begins to listen for it, which a view replays again and again.
 * Gives the function that tells whether it is doing so right now.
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
