/*
 * Builds the payload that a session shares with the team, and collects a text for each thing it
 * leaves out. The helpers all push to the one `removed` array that `shareFocusTemplate` creates,
 * so the order of the calls is the order in which the user reads the texts. Values that only refer
 * to a variable stay, because they don't contain the value itself.
 */
import { counted } from "../../../common/counted.js";
import type { FocusMcpServer, FocusSession } from "../../../common/records/focus-session.js";
import { CLEANED_ADDRESS, cleanAddress, cleanArguments, isReference } from "./clean-arguments.js";
import type { FocusTemplatePayload } from "./template-payload.js";

export interface TemplateProject {
  slug: string;
  name: string;
}

/** Returns the parts of a template that the whole team may see, and a text for each part that was left out. */
export function shareFocusTemplate(
  session: FocusSession,
  project: TemplateProject | null,
): { payload: FocusTemplatePayload; removed: string[] } {
  const removed: string[] = [];
  if (!project && session.workingProjectDir)
    removed.push("Folder: not a registered board project, so teammates choose their own");
  const localLlm = sharedModel(session, removed);
  const mcpServers = session.mcpServers.map((server) => sanitizeMcpServerForSharing(server, removed));
  for (const { name, images } of session.injections) {
    const count = counted(images.length, "image");
    if (images.length > 0) removed.push(`Saved prompt ${name}: ${count}`);
  }
  // These are optional in the payload, so they are left out when unset. `subagentModelForce` is
  // compared with undefined, because a plain truth check would also drop an explicit false.
  const { color, effort, subagentModel, subagentModelForce } = session;
  // Lists each field by name instead of spreading the session, so a new session field isn't shared
  // until it is added here and to the schema.
  const payload: FocusTemplatePayload = {
    v: 1,
    ...(color && { color }),
    runtime: session.runtime,
    model: session.model,
    ...(effort && { effort }),
    ...(subagentModel && { subagentModel }),
    ...(subagentModelForce !== undefined && { subagentModelForce }),
    ...(project && { project: { slug: project.slug, name: project.name } }),
    ...(localLlm && { localLlm }),
    mcpServers,
    skills: [...session.skills],
    frontloadedContext: session.frontloadedContext,
    injections: session.injections.map(({ name, description, body }) => ({ name, description, body })),
    notes: session.notes.map(({ title, kind, text, items }) => ({
      title,
      kind,
      text,
      items: items.map((item) => ({ text: item.text })),
    })),
    formatOnSave: session.formatOnSave,
  };
  return { payload, removed };
}

function sharedModel({ localLlm }: FocusSession, removed: string[]): FocusTemplatePayload["localLlm"] {
  if (!localLlm) return undefined;
  if (localLlm.apiKey) removed.push("Local model: API key");
  const baseUrl = cleanAddress(localLlm.baseUrl);
  if (baseUrl !== localLlm.baseUrl) removed.push(`Local model: ${CLEANED_ADDRESS}`);
  return baseUrl ? { baseUrl, model: localLlm.model } : undefined;
}

/** Removes the secrets from an MCP server. Adds a text to `removed` for each. */
export function sanitizeMcpServerForSharing(server: FocusMcpServer, removed: string[]): FocusMcpServer {
  const note = (what: string) => void removed.push(`MCP server ${server.name}: ${what}`);
  const { name, transport, command } = server;
  // A missing or empty address passes through unchanged, so it adds no text to `removed`.
  const url = server.url && cleanAddress(server.url);
  if (url !== server.url) note(CLEANED_ADDRESS);
  const headers = keepReferences(server.headers, (key) => note(`header ${key}`));
  const args = cleanArguments(server.args, note);
  const env = keepReferences(server.env, (key) => note(`env ${key}`));
  return {
    name,
    transport,
    ...(command !== undefined && { command }),
    args,
    env,
    ...(url !== undefined && { url }),
    headers,
  };
}

function keepReferences(
  values: Readonly<Record<string, string>>,
  note: (key: string) => void,
): Record<string, string> {
  const cleaned = Object.entries(values).map(([key, value]) => {
    // Goes by the value and not by the name: "REGION" with a plain value is emptied too. An empty
    // value counts as a reference, so it is kept without a note.
    if (isReference(value)) return [key, value];
    note(key);
    // The key stays, so that teammates see which values they have to set.
    return [key, ""];
  });
  return Object.fromEntries(cleaned);
}
