/*
 * Asks for a name and creates a folder with it inside parent. The button and the Enter key both
 * lead to create. A finished creation invalidates the cached folder listings, reports the new path
 * and closes the row.
 */
import { useState } from "react";
import { Button } from "../../kit/button.js";
import { Input } from "../../kit/input.js";
import { rpc } from "../../kit/rpc.js";
import { useAction } from "../../kit/use-action.js";

interface NewFolderRowProps {
  /** The folder that will contain the new one. Undefined until it is loaded. */
  parent: string | undefined;
  onMade: (path: string) => void;
  onClose: () => void;
}

export function NewFolderRow({ parent, onMade, onClose }: NewFolderRowProps) {
  const [name, setName] = useState("");
  const cache = rpc.useUtils();
  const creation = useAction(rpc.project.createDir, { onDone: () => cache.project.browse.invalidate() });
  const wanted = name.trim();
  // Enter reaches create without passing the disabled button, so create checks this again. A name
  // of only spaces trims to an empty string and is refused.
  const mayCreate = wanted !== "" && parent !== undefined && !creation.isBusy;
  const create = () => {
    if (!mayCreate) return;
    creation.run({ parent, name: wanted }, (folder) => {
      onMade(folder.path);
      onClose();
    });
  };
  return (
    <div className="mt-2 flex items-center gap-2">
      <Input
        autoFocus
        value={name}
        placeholder="Folder name"
        aria-label="New folder name"
        onChange={(event) => setName(event.target.value)}
        onKeyDown={(event) => {
          // While an input method is composing text, Enter and Escape belong to it and must
          // neither create the folder nor close the row.
          if (event.nativeEvent.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
          // Otherwise the key would also act on the dialog around this row.
          event.preventDefault();
          if (event.key === "Enter") create();
          else onClose();
        }}
      />
      <Button type="button" disabled={!mayCreate} onClick={create}>
        Create
      </Button>
    </div>
  );
}
