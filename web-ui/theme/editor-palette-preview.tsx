import type { EditorColors } from "./editor-palettes.js";
import { editorPreviewSample } from "./editor-preview-sample.js";

const SELECTED_LINE = 7;
const CURSOR_LINE = 4;

/** A few lines of code in the given colours. */
export function EditorPalettePreview({ colors }: { colors: EditorColors }) {
  return (
    <div
      role="img"
      aria-label="Preview"
      className="overflow-x-auto rounded-control border border-hairline py-2 font-mono text-label leading-[1.6] [font-variant-ligatures:none]"
      style={{ background: colors.background, color: colors.text }}
    >
      {editorPreviewSample.map((tokens, index) => {
        const line = index + 1;
        return (
          <div
            key={line}
            className="flex whitespace-pre"
            style={{ background: line === SELECTED_LINE ? colors.selection : undefined }}
          >
            <span className="digits w-9 shrink-0 pr-3 text-right" style={{ color: colors.lineNumbers }}>
              {line}
            </span>
            <span>
              {tokens.map(([text, key], position) => (
                <span
                  // biome-ignore lint/suspicious/noArrayIndexKey: the sample never changes.
                  key={position}
                  style={{ color: key && colors[key], fontStyle: key === "comment" ? "italic" : undefined }}
                >
                  {text}
                </span>
              ))}
              {line === CURSOR_LINE && (
                <span
                  className="inline-block h-[1.2em] w-px align-text-bottom"
                  style={{ background: colors.cursor }}
                />
              )}
            </span>
          </div>
        );
      })}
    </div>
  );
}
