interface Row {
  length: number;
  resize(cols: number, fill: unknown): void;
}

interface Screen {
  lines: { length: number; get(row: number): Row | undefined };
  getNullCell(): unknown;
}

/**
 * The emulator keeps what stood to the right of the alternate screen's edge when that becomes narrower, and takes it for
 * text whenever the screen is copied or drawn. To be called after a change of size.
 */
export function cutAlternateRows(terminal: { cols: number }): void {
  if (!hasScreens(terminal)) return;
  const { alt } = terminal._core.buffers;
  for (let row = 0; row < alt.lines.length; row++) {
    const line = alt.lines.get(row);
    if (line && line.length > terminal.cols) line.resize(terminal.cols, alt.getNullCell());
  }
}

/** The library offers no public way to its rows. */
function hasScreens(terminal: object): terminal is { _core: { buffers: { alt: Screen } } } {
  return "_core" in terminal;
}
