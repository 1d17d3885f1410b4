import type { FocusSession, FocusSetupPatch } from "../../../common/records/focus-session.js";
import { mergeEdits, mergeRows } from "../../lib/edits/merge-edits.js";

/** Applies a change to a session's setup. Null removes a field. */
export function applySetup(session: FocusSession, patch: FocusSetupPatch): void {
  const { mcpServers, ...rest } = patch;
  // Reset `lastSpawnedAt` if the runtime changes, because with a local model it means that the chat is running.
  if (rest.runtime && rest.runtime !== session.runtime) session.lastSpawnedAt = null;
  const set = Object.entries(rest).filter(([, value]) => value !== undefined && value !== null);
  for (const key of Object.keys(rest) as (keyof typeof rest)[]) if (rest[key] === null) delete session[key];
  Object.assign(session, Object.fromEntries(set), mcpServers && { mcpServers });
}

/**
 * Merges the user's changes to a session's setup with other changes since the user started editing. `began` has the
 * values from that time. A field that isn't in `began` isn't merged, but replaced.
 */
export async function mergeSetup(
  session: FocusSession,
  typed: FocusSetupPatch,
  began: FocusSetupPatch,
): Promise<FocusSetupPatch> {
  const { mcpServers, ...others } = typed;
  const { mcpServers: serversBefore, ...before } = began;
  const isMerged = ([field]: [string, unknown]) =>
    Object.hasOwn(others, field) && Object.hasOwn(before, field);
  const [sent, from] = [others, before].map((part) =>
    Object.fromEntries(Object.entries(part).filter(isMerged)),
  );
  const merged = await mergeEdits(session, sent ?? {}, from);
  const changes = Object.entries(merged).filter(([field]) => Object.hasOwn(sent ?? {}, field));
  const servers = mcpServers && mergeRows(session.mcpServers, mcpServers, serversBefore, ({ name }) => name);
  return { ...others, ...Object.fromEntries(changes), ...(servers && { mcpServers: servers }) };
}
