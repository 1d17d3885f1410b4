interface Row {
  length: number;
  resize(cols: number, fill: unknown): void;
}

interface Screen {
  lines: { length: number; get(row: number): Row | undefined };
  getNullCell(): unknown;
}

/**
 * Removes the characters that the emulator keeps beyond the right edge of the alternate screen after it became
 * narrower. Otherwise they would be included whenever the screen is copied or drawn. Call this after each resize.
 */
export function cutAlternateRows(terminal: { cols: number }): void {
  if (!hasScreens(terminal)) return;
  const { alt } = terminal._core.buffers;
  for (let row = 0; row < alt.lines.length; row++) {
    const line = alt.lines.get(row);
    if (line && line.length > terminal.cols) line.resize(terminal.cols, alt.getNullCell());
  }
}

/** Checks for a private field of the library, because its rows can't be accessed in any other way. */
function hasScreens(terminal: object): terminal is { _core: { buffers: { alt: Screen } } } {
  return "_core" in terminal;
}
