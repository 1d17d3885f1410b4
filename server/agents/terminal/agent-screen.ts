import { parseScreenPrompt, type ScreenPrompt } from "./screen-prompt.js";

export {
  parseConfirmDialog,
  parseNumberedMenu,
  parseScreenLine,
  parseScreenPrompt,
} from "./screen-prompt.js";

export type ScreenActivity = "working" | "waiting" | "idle";

/** How old a sign of work may be. A working agent constantly redraws its spinner, so an older one was left behind. */
const WORKING_RECENCY_MS = 60_000;

const INTERRUPT_HINT = /esc to interrupt/i;
/** Matches a row such as "✻ Pondering… (12s · …", with any symbol in front. */
const SPINNER_LINE =
  /^\s*[^\p{L}\p{N}_\s│|>❯⎿…]\s+\p{Lu}[\p{L}\p{N}_'’-]*…\s*(?:$|\((?:\d+h\s*)?(?:\d+m\s*)?\d+s\b)/u;

/** What an agent's screen shows, no matter how old it is. */
interface ScreenReading {
  showsWork: boolean;
  prompt: ScreenPrompt | null;
}

function readScreen(screen: string): ScreenReading {
  return {
    showsWork: INTERRUPT_HINT.test(screen) || screen.split("\n").some((row) => SPINNER_LINE.test(row)),
    prompt: parseScreenPrompt(screen),
  };
}

/** Reads a terminal's screen again only after it has changed, because callers ask much more often than that. */
export class ScreenReader {
  private screen: string | null = null;
  private reading: ScreenReading = { showsWork: false, prompt: null };

  activity(screen: string, quietMs: number): ScreenActivity {
    const { showsWork, prompt } = this.read(screen);
    if (showsWork && quietMs <= WORKING_RECENCY_MS) return "working";
    return prompt ? "waiting" : "idle";
  }

  /**
   * Checks whether the agent has nothing to do. Signs of work count no matter how old they are, because the computer
   * may just have woken up. An empty screen means that the program is still starting.
   */
  isIdle(screen: string): boolean {
    const { showsWork, prompt } = this.read(screen);
    return !showsWork && !prompt && screen.trim() !== "";
  }

  /** Checks whether the agent waits for an answer. Enter would then choose an option. */
  asksSomething(screen: string): boolean {
    return this.read(screen).prompt !== null;
  }

  private read(screen: string): ScreenReading {
    if (screen !== this.screen) {
      this.reading = readScreen(screen);
      this.screen = screen;
    }
    return this.reading;
  }
}

/** Returns what an agent is doing, judging by its screen. `quietMs` is the time since the terminal's last output. */
export function screenActivityState(screen: string, quietMs: number): ScreenActivity {
  return new ScreenReader().activity(screen, quietMs);
}
