import { useEffect, useRef, useState } from "react";
import { Button } from "../kit/button.js";
import { Modal } from "../kit/modal.js";
import { editorColorsFor } from "./app-theme-colors.js";
import { EditorColorRow } from "./editor-color-row.js";
import { isHexColor } from "./editor-colors.js";
import { EditorPalettePreview } from "./editor-palette-preview.js";
import {
  type EditorColorKey,
  editorColorKeys,
  editorColorLabels,
  editorPaletteById,
} from "./editor-palettes.js";
import { useEditorPalette } from "./editor-settings-hooks.js";

/** Wait this long before saving, so that only the last colour is saved while the user drags in a colour picker. */
const SAVE_DELAY_MS = 250;

export function CustomEditorColorsDialog({ open, onClose }: { open: boolean; onClose: () => void }) {
  // Mounts the dialog again each time it opens, so that it reads the current colours.
  return open ? <OpenDialog onClose={onClose} /> : null;
}

function OpenDialog({ onClose }: { onClose: () => void }) {
  const palette = useEditorPalette();
  const isCustom = palette.choice === "custom" && palette.custom !== undefined;
  const [base] = useState(isCustom ? palette.customBase : palette.choice);
  const [colors, setColors] = useState(() => (isCustom && palette.custom) || editorColorsFor(base));
  const pending = useRef<{ timer: ReturnType<typeof setTimeout>; save: () => void } | null>(null);
  const baseName = editorPaletteById(base)?.label ?? "the app theme";

  const drop = () => {
    clearTimeout(pending.current?.timer);
    pending.current = null;
  };
  const saveNow = () => {
    const save = pending.current?.save;
    drop();
    save?.();
  };
  // Saves the last edit, however the dialog is closed.
  const saveAtEnd = useRef(saveNow);
  useEffect(() => () => saveAtEnd.current(), []);

  const edit = (key: EditorColorKey, text: string) => {
    if (!isHexColor(text)) return;
    const next = { ...colors, [key]: text.toLowerCase() };
    setColors(next);
    drop();
    pending.current = {
      save: () => palette.saveCustom(next, base),
      timer: setTimeout(saveNow, SAVE_DELAY_MS),
    };
  };
  const reset = () => {
    drop();
    palette.setChoice(base);
    setColors(editorColorsFor(base));
  };
  const close = () => {
    saveNow();
    onClose();
  };

  return (
    <Modal
      open
      size="lg"
      title="Editor colors"
      onClose={close}
      footer={
        <>
          <Button type="button" size="sm" onClick={reset}>
            Reset to {baseName}
          </Button>
          <Button type="button" size="sm" variant="primary" onClick={close}>
            Done
          </Button>
        </>
      }
    >
      <p className="mb-4 text-muted">
        Changes save as Custom and show in every code editor. They started from {baseName}.
      </p>
      <EditorPalettePreview colors={colors} />
      <div className="mt-5 grid gap-x-6 gap-y-2 sm:grid-cols-2">
        {editorColorKeys.map((key) => (
          <EditorColorRow
            key={key}
            name={editorColorLabels[key]}
            value={colors[key]}
            onChange={(text) => edit(key, text)}
          />
        ))}
      </div>
    </Modal>
  );
}
