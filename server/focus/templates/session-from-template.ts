/*
 * Turns a shared payload into the fields of a new session on this computer. Names pass through
 * `outsideLine` and longer texts through `outsideText`, while the folder, the time and the ids
 * come from the caller. MCP servers are left out unless the user has agreed to them.
 */
import { outsideLine, outsideText } from "../../../common/outside/words.js";
import type { FocusSession } from "../../../common/records/focus-session.js";
import type { FocusTemplatePayload } from "./template-payload.js";

interface Setting {
  workingProjectDir: string;
  /** Whether the user has agreed to the template's MCP servers, which run on this computer. */
  includeMcp: boolean;
  now: string;
  newId(): string;
}

/** Returns the setup for a session that is created from a colleague's template. */
export function sessionFromTemplate(
  payload: FocusTemplatePayload,
  { workingProjectDir, includeMcp, now, newId }: Setting,
): Partial<FocusSession> {
  // `setup` keeps the remaining fields, such as the runtime and model. It is spread first below,
  // so that the cleaned `frontloadedContext` replaces the raw one.
  const { v: _, project: __, mcpServers, injections, notes, skills, ...setup } = payload;
  // Called once for each prompt, note and checklist item, so that each gets an id of its own.
  const made = () => ({ id: newId(), createdAt: now });
  return {
    ...setup,
    workingProjectDir,
    skills: skills.map(outsideLine),
    frontloadedContext: outsideText(setup.frontloadedContext),
    mcpServers: includeMcp ? mcpServers.map((server) => ({ ...server, name: outsideLine(server.name) })) : [],
    dangerouslySkipPermissions: false,
    saved: false,
    isTemplate: false,
    injections: injections.map(({ name, description, body }) => ({
      name: outsideLine(name),
      description: outsideText(description),
      body: outsideText(body),
      images: [],
      ...made(),
    })),
    notes: notes.map((note) => ({
      ...note,
      title: outsideLine(note.title),
      text: outsideText(note.text),
      items: note.items.map(({ text }) => ({ text: outsideText(text), done: false, ...made() })),
      ...made(),
    })),
  };
}
