/**
 * For each filter, one row for each new colour: red, green and blue. A row says how much of the old red, green and blue
 * the new colour contains.
 */
const matrices: Record<string, string[]> = {
  "cvd-protanopia": ["0.567 0.433 0", "0.558 0.442 0", "0 0.242 0.758"],
  "cvd-deuteranopia": ["0.625 0.375 0", "0.7 0.3 0", "0 0.3 0.7"],
  "cvd-tritanopia": ["0.95 0.05 0", "0 0.433 0.567", "0 0.475 0.525"],
  "cvd-achromatopsia": ["0.299 0.587 0.114", "0.299 0.587 0.114", "0.299 0.587 0.114"],
};

/**
 * The SVG filters for the colour-blind modes. The style sheet refers to them by id, so the page must contain them once.
 */
export function ColorVisionFilters() {
  return (
    <svg
      aria-hidden="true"
      focusable="false"
      width="0"
      height="0"
      style={{ position: "absolute", pointerEvents: "none" }}
    >
      {Object.entries(matrices).map(([id, rows]) => (
        <filter key={id} id={id} colorInterpolationFilters="linearRGB">
          <feColorMatrix type="matrix" values={`${rows.map((row) => `${row} 0 0`).join(" ")} 0 0 0 1 0`} />
        </filter>
      ))}
    </svg>
  );
}
