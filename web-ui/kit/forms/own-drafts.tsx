import { type ReactNode, useState } from "react";
import { DraftScope } from "./drafts.js";
import { DraftContext } from "./use-draft.js";

/** Gives a dialog its own drafts, so that closing it doesn't discard unsaved changes in the settings behind it. */
export function OwnDrafts({ children }: { children: (scope: DraftScope) => ReactNode }) {
  const [scope] = useState(() => new DraftScope());
  return <DraftContext value={scope}>{children(scope)}</DraftContext>;
}
