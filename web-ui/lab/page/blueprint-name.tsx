/*
 * Shows the name of the open blueprint with a pencil, and swaps it for a rename field while it is
 * edited. A new name goes to the server through changeLab.
 */
import { useState } from "react";
import { server } from "../../kit/rpc.js";
import { RenameField } from "../../shell/rename-field.js";
import { changeLab } from "../model/change-lab.js";
import type { OpenBlueprint } from "../model/open-blueprint.js";
import { type TextMode, TextWithPencil } from "./text-with-pencil.js";

/** `name` is undefined while the blueprint is loading. */
export function BlueprintName({ lab, name }: { lab: OpenBlueprint; name: string | undefined }) {
  const [mode, setMode] = useState<TextMode>("shown");
  // If the name is undefined, the text with "…" is shown even in edit mode, because the field
  // needs a name to start from.
  if (mode !== "edited" || name === undefined) {
    return (
      <TextWithPencil
        title="Rename blueprint"
        mode={mode}
        onEdit={() => setMode("edited")}
        className="max-w-72 text-title"
      >
        {name ?? "…"}
      </TextWithPencil>
    );
  }
  // Closing by key gives "shown again" and other closing gives "shown", so TextWithPencil can tell
  // the two apart.
  return (
    <RenameField
      label="Blueprint name"
      title={name}
      onRename={(next) =>
        changeLab(lab, () => server.blueprint.rename.mutate({ blueprintId: lab.id, name: next }))
      }
      onClose={(isByKey) => setMode(isByKey ? "shown again" : "shown")}
      className="w-56!"
    />
  );
}
