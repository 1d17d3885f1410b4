import { type ReactNode, useState } from "react";
import { DraftScope } from "./drafts.js";
import { DraftContext } from "./use-draft.js";

/** Keeps the drafts of a dialog apart: the settings behind it keep theirs when it is left. */
export function OwnDrafts({ children }: { children: (scope: DraftScope) => ReactNode }) {
  const [scope] = useState(() => new DraftScope());
  return <DraftContext value={scope}>{children(scope)}</DraftContext>;
}
