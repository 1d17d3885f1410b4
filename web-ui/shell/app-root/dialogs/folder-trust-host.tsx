import { useEffect, useState } from "react";
import {
  clearFolderTrustPrompt,
  type FolderTrustPrompt,
  subscribeFolderTrustPrompt,
} from "../../folder-trust-prompt.js";
import { FolderTrustDialog } from "../screens.js";

/** Shows the dialog for allowing a folder when any part of the page asks for it. Must be mounted only once. */
export function FolderTrustHost() {
  const [prompt, setPrompt] = useState<FolderTrustPrompt | null>(null);
  useEffect(() => subscribeFolderTrustPrompt(setPrompt), []);
  return (
    prompt && (
      <FolderTrustDialog
        key={prompt.folder}
        folder={prompt.folder}
        refused={prompt.refused}
        onClose={clearFolderTrustPrompt}
      />
    )
  );
}
