interface Row {
  length: number;
  resize(cols: number, fill: unknown): void;
}

interface Screen {
  lines: { length: number; get(row: number): Row | undefined };
  getNullCell(): unknown;
}

/**
 * When the alternate screen becomes narrower, the emulator keeps what was beyond its new edge, and includes it whenever
 * the screen is copied or drawn. This removes it. Call it after each resize.
 */
export function cutAlternateRows(terminal: { cols: number }): void {
  if (!hasScreens(terminal)) return;
  const { alt } = terminal._core.buffers;
  for (let row = 0; row < alt.lines.length; row++) {
    const line = alt.lines.get(row);
    if (line && line.length > terminal.cols) line.resize(terminal.cols, alt.getNullCell());
  }
}

/** The library has no public access to its rows. */
function hasScreens(terminal: object): terminal is { _core: { buffers: { alt: Screen } } } {
  return "_core" in terminal;
}
