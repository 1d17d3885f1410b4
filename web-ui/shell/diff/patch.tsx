import { useMemo } from "react";
import { diffLineClass } from "./diff-line-class.js";
import { patchRows } from "./patch-rows.js";

interface PatchProps {
  text: string;
  /** Whether the text isn't a patch, so that a "+" or "-" at the start of a line means nothing. */
  isPlain?: boolean;
}

/**
 * Shows a patch with one row per line. There can be tens of thousands of rows, so the browser doesn't draw those out of
 * sight, but its search still finds them. Scrolls sideways with the element around it.
 */
export function Patch({ text, isPlain = false }: PatchProps) {
  const { parts, columns } = useMemo(() => patchRows(text), [text]);
  return (
    <div
      style={{ minWidth: `calc(${columns}ch + 2rem)` }}
      className="w-full pb-3 font-mono text-label whitespace-pre [tab-size:4]"
    >
      {parts.map((lines, part) => (
        <div
          // biome-ignore lint/suspicious/noArrayIndexKey: the lines of a patch never move.
          key={part}
          style={{ containIntrinsicHeight: `auto ${lines.length}rem` }}
          className="[content-visibility:auto]"
        >
          {lines.map((line, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: as above.
            <div key={at} className={`px-4 ${isPlain ? "" : diffLineClass(line)}`}>
              {line || "\u00a0"}
            </div>
          ))}
        </div>
      ))}
    </div>
  );
}
