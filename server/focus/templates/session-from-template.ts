import { outsideText } from "../../../common/outside/words.js";
import type { FocusSession } from "../../../common/records/focus-session.js";
import type { FocusTemplatePayload } from "./template-payload.js";

interface Setting {
  workingProjectDir: string;
  /** The servers run on this computer, so somebody has to agree to them. */
  includeMcp: boolean;
  now: string;
  newId(): string;
}

/** The setup of a session that begins with a colleague's template. */
export function sessionFromTemplate(
  payload: FocusTemplatePayload,
  { workingProjectDir, includeMcp, now, newId }: Setting,
): Partial<FocusSession> {
  const { v: _, project: __, mcpServers, injections, notes, ...setup } = payload;
  const made = () => ({ id: newId(), createdAt: now });
  return {
    ...setup,
    workingProjectDir,
    frontloadedContext: outsideText(setup.frontloadedContext),
    mcpServers: includeMcp ? mcpServers : [],
    dangerouslySkipPermissions: false,
    saved: false,
    isTemplate: false,
    injections: injections.map((prompt) => ({ ...prompt, images: [], ...made() })),
    notes: notes.map((note) => ({
      ...note,
      items: note.items.map((item) => ({ ...item, done: false, ...made() })),
      ...made(),
    })),
  };
}
