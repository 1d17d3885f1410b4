const PASTE_BEGINS = "\x1b[200~";
const PASTE_ENDS = "\x1b[201~";
/** A piece of plain text that is longer than this counts as pasted, even if the terminal doesn't say so. */
const BURST_CHARACTERS = 200;

/** @type {Record<string, string>} */
const SEQUENCES = {
  "\x1b[A": "up",
  "\x1b[B": "down",
  "\x1b[C": "right",
  "\x1b[D": "left",
  "\x1bOA": "up",
  "\x1bOB": "down",
  "\x1bOC": "right",
  "\x1bOD": "left",
  "\x1b[H": "home",
  "\x1b[F": "end",
  "\x1b[1~": "home",
  "\x1b[4~": "end",
  "\x1b[3~": "delete",
  "\x1b[Z": "shift-tab",
};

/** @type {Record<string, string>} */
const CONTROLS = { "\r": "enter", "\n": "newline", "\t": "tab", "\x7f": "backspace", "\b": "backspace" };

/** @typedef {{ type: "text" | "paste" | "key", text: string }} Input  a key's text is its name */

/** Turns what the terminal sends into keys, text and pastes, even if it arrives in pieces. */
export class KeyReader {
  #held = "";
  /** @type {string | null} */
  #pasted = null;

  /** Whether a single Escape may still be the start of a longer sequence. */
  get waits() {
    return this.#held !== "" && this.#pasted === null;
  }

  /**
   * Call this if nothing more has arrived. Returns the Escape that was held back, if there is one.
   *
   * @returns {Input[]}
   */
  release() {
    const held = this.#held;
    this.#held = "";
    return held === "\x1b" ? [{ type: "key", text: "escape" }] : [];
  }

  /**
   * @param {string} chunk
   * @returns {Input[]}
   */
  feed(chunk) {
    let data = this.#held + chunk;
    this.#held = "";
    if (this.#pasted === null && isBurst(data)) return [{ type: "paste", text: lineFeeds(data) }];
    /** @type {Input[]} */
    const inputs = [];
    while (data) {
      if (this.#pasted !== null) {
        const end = data.indexOf(PASTE_ENDS);
        if (end < 0) {
          const cut = data.length - startedMark(data);
          this.#pasted += data.slice(0, cut);
          this.#held = data.slice(cut);
          break;
        }
        inputs.push({ type: "paste", text: lineFeeds(this.#pasted + data.slice(0, end)) });
        this.#pasted = null;
        data = data.slice(end + PASTE_ENDS.length);
      } else if (data.startsWith(PASTE_BEGINS)) {
        this.#pasted = "";
        data = data.slice(PASTE_BEGINS.length);
      } else if (data.startsWith("\x1b")) {
        const sequence = /^\x1b(?:\[[0-9;?<=>]*[ -/]*[@-~]|O[@-~]|\][^\x07\x1b]*(?:\x07|\x1b\\)|\r)/.exec(
          data,
        )?.[0];
        if (!sequence && /^\x1b(?:\[[0-9;?<=>]*|O|\][^\x07\x1b]*)?$/.test(data)) {
          this.#held = data;
          break;
        }
        const name =
          sequence === "\x1b\r" ? "newline" : sequence ? (SEQUENCES[sequence] ?? "unknown") : "escape";
        inputs.push({ type: "key", text: name });
        data = data.slice(sequence?.length ?? 1);
      } else if (/^[\x00-\x1f\x7f]/.test(data)) {
        const code = data.charCodeAt(0);
        const name = CONTROLS[data.charAt(0)] ?? `ctrl-${String.fromCharCode(code + 96)}`;
        inputs.push({ type: "key", text: name });
        data = data.slice(1);
      } else {
        const text = /^[^\x00-\x1f\x7f]+/.exec(data)?.[0] ?? data;
        inputs.push({ type: "text", text });
        data = data.slice(text.length);
      }
    }
    return inputs;
  }
}

/** @param {string} data */
function isBurst(data) {
  if (/[\x00-\x08\x0b\x0c\x0e-\x1f\x7f]/.test(data)) return false;
  return data.length > BURST_CHARACTERS || /\n./.test(data);
}

/**
 * Returns how many characters of the end mark the text ends with.
 *
 * @param {string} data
 */
function startedMark(data) {
  for (let length = Math.min(PASTE_ENDS.length - 1, data.length); length > 0; length--) {
    if (PASTE_ENDS.startsWith(data.slice(-length))) return length;
  }
  return 0;
}

/**
 * Replaces carriage returns, because terminals send them for the line breaks of a paste.
 *
 * @param {string} text
 */
function lineFeeds(text) {
  return text.replace(/\r\n?/g, "\n");
}
