import { describe, expect, it } from "vitest";
import {
  activeEditorColors,
  customEditorColors,
  editorPaletteChoice,
  editorPaletteCss,
} from "./editor-colors.js";
import { editorKeymapOf, loadEditorKeymap } from "./editor-keymaps.js";
import { editorPaletteById } from "./editor-palettes.js";
import type { EditorRecord } from "./editor-record.js";

describe("editor colours", () => {
  it.each<[string, EditorRecord | undefined, string]>([
    ["nothing", undefined, "app"],
    ["a scheme", { palette: "monokai" }, "monokai"],
    ["a scheme that is gone", { palette: "toString" }, "app"],
    ["custom without colours", { palette: "custom" }, "app"],
    ["custom with an empty record", { palette: "custom", customColors: {} }, "custom"],
  ])("follow the choice of a record with %s", (_, editor, choice) => {
    expect(editorPaletteChoice({ editor })).toBe(choice);
  });

  it("replace those of their base if they are valid", () => {
    const customColors = {
      text: "#ABCDEF",
      keyword: "#abc",
      string: "red",
      background: "url(x)",
      more: "#000000",
    };
    const base = editorPaletteById("nord")?.colors;
    expect(customEditorColors({ editor: { customBase: "nord", customColors } })).toEqual({
      ...base,
      text: "#abcdef",
    });
    expect(customEditorColors({ editor: { customBase: "app", customColors: {} } })).toEqual(
      editorPaletteById("one-dark")?.colors,
    );
  });

  it("become one CSS rule", () => {
    const colors = activeEditorColors({ editor: { palette: "monokai" } });
    const lines = colors && editorPaletteCss(colors).split("\n");
    expect(lines).toHaveLength(20);
    expect(lines?.slice(0, 2)).toEqual(["html:root {", "  --editor-bg: #272822;"]);
    expect(lines?.slice(-2)).toEqual(["  --editor-selection-blurred: 60%;", "}"]);
    expect(activeEditorColors({ editor: { palette: "app" } })).toBeUndefined();
  });
});

describe("key bindings", () => {
  it("are standard unless a known set is chosen, and load only once", async () => {
    expect(editorKeymapOf({ editor: { keymap: "toString" } })).toBe("default");
    expect(editorKeymapOf({ editor: { keymap: "vim" } })).toBe("vim");
    expect(await loadEditorKeymap("default")).toEqual([]);
    expect(loadEditorKeymap("jetbrains")).toBe(loadEditorKeymap("jetbrains"));
  });
});
