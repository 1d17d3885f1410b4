import { useLayoutEffect, useRef, useState } from "react";
import { useLayer } from "../../kit/layer.js";
import { server } from "../../kit/rpc.js";
import { DirPicker } from "../../shell/pickers/dir-picker.js";
import { changeLab } from "../model/change-lab.js";
import type { OpenBlueprint } from "../model/open-blueprint.js";
import { type TextMode, TextWithPencil } from "./text-with-pencil.js";

/** The folder of the system that the Lab describes. */
export function LinkedFolder({ lab, folder }: { lab: OpenBlueprint; folder: string }) {
  const [mode, setMode] = useState<TextMode>("shown");
  if (mode !== "edited") {
    return (
      <TextWithPencil
        title="Change linked folder"
        mode={mode}
        onEdit={() => setMode("edited")}
        className="max-w-96 font-mono text-label text-muted"
      >
        {folder}
      </TextWithPencil>
    );
  }
  return (
    <FolderField
      folder={folder}
      onChange={(linkedDir) =>
        changeLab(lab, () => server.blueprint.setLinkedDir.mutate({ blueprintId: lab.id, linkedDir }))
      }
      onClose={(isByKey) => setMode(isByKey ? "shown again" : "shown")}
    />
  );
}

interface FolderFieldProps {
  folder: string;
  /** Returns false if the server refused the folder. */
  onChange: (folder: string) => Promise<boolean>;
  onClose: (isByKey: boolean) => void;
}

/** Stays open until the focus leaves all of its parts. The dialog behind "Browse" is one of them. */
function FolderField({ folder, onChange, onClose }: FolderFieldProps) {
  const box = useRef<HTMLDivElement>(null);
  const typed = useRef(folder);
  const isSaving = useRef(false);
  // Whether the user has pressed Escape. The field loses the focus then, but a path that is only half typed must not be
  // saved.
  const isGivenUp = useRef(false);
  /** Whether the focus is moving to another part of the field, such as "Browse". */
  const isPassingOn = useRef(false);
  const isPart = (next: unknown) =>
    next instanceof Element && (box.current?.contains(next) || next.closest('[aria-modal="true"]') !== null);

  const save = async () => {
    const path = typed.current;
    if (isGivenUp.current || isSaving.current || !path || path === folder) return;
    isSaving.current = true;
    const isChanged = await onChange(path);
    isSaving.current = false;
    typed.current = folder;
    if (isChanged && !isGivenUp.current) onClose(false);
  };
  const leave = (isByKey: boolean) => {
    void save();
    if (!isSaving.current) onClose(isByKey);
  };
  useLayoutEffect(() => box.current?.querySelector("input")?.focus(), []);
  useLayer({
    isOpen: true,
    element: box,
    onEscape: () => {
      isGivenUp.current = true;
      onClose(true);
    },
    onPressOutside: () => {
      // The input reports the typed path when it loses the focus, so that has to happen first.
      if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
      leave(false);
    },
  });
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only watches the field inside.
    <div
      ref={box}
      onBlurCapture={({ relatedTarget }) => {
        isPassingOn.current = isPart(relatedTarget);
      }}
      onBlur={({ relatedTarget }) => {
        if (relatedTarget && !isPassingOn.current) leave(false);
        isPassingOn.current = false;
      }}
      onKeyDown={({ key, target }) => {
        if (key !== "Enter" || !(target instanceof HTMLInputElement) || !box.current?.contains(target))
          return;
        target.blur();
        leave(true);
      }}
      className="w-full max-w-120"
    >
      <DirPicker
        label="Linked folder"
        value={folder}
        onCommit={(path) => {
          typed.current = path;
          if (!isPassingOn.current) void save();
        }}
      />
    </div>
  );
}
