import { StreamLanguage } from "@codemirror/language";
import { search, searchKeymap } from "@codemirror/search";
import { EditorState } from "@codemirror/state";
import { EditorView, keymap } from "@codemirror/view";
import { useEffect, useRef } from "react";
import { bytesOfBase64 } from "../../kit/base64.js";
import { readOnlyExtensions } from "../../shell/editor/editing-aids.js";
import { hexdump } from "../../shell/editor/modes/hexdump.js";
import { focusEditorTheme } from "../../shell/editor/theme.js";
import { formatHexDump } from "./hex-dump.js";

interface HexViewProps {
  /** The start of the file, in Base64. */
  head: string;
  size: number;
  sizeLabel: string;
}

export function HexView({ head, size, sizeLabel }: HexViewProps) {
  const frame = useRef<HTMLDivElement>(null);
  const shown = Math.min(size, Math.round((head.length * 3) / 4));
  useEffect(() => {
    const view = new EditorView({
      parent: frame.current ?? undefined,
      state: EditorState.create({
        doc: formatHexDump(bytesOfBase64(head)),
        extensions: [
          readOnlyExtensions(true),
          EditorView.contentAttributes.of({ "aria-label": "Hex view" }),
          search({ top: true }),
          keymap.of(searchKeymap),
          StreamLanguage.define(hexdump),
          focusEditorTheme,
        ],
      }),
    });
    return () => view.destroy();
  }, [head]);
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <p className="shrink-0 border-b border-hairline px-3 py-1.5 text-label text-muted">
        Binary file, {sizeLabel}. {shown < size ? "Showing the first 1 MB as hex." : "Shown as hex."}
      </p>
      <div ref={frame} className="min-h-0 flex-1 overflow-hidden" />
    </div>
  );
}
