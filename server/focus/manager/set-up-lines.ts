import type { FocusSession } from "../../../common/records/focus-session.js";

/** Setup texts for a new agent that aren't in the session's record. */
export interface SetUpExtras {
  designSkill?: string;
  /** A text about the architecture boards that cover the working folder. */
  labBlock?: string;
  adoptedCard?: { title?: string; prompt?: string; notes?: string } | null;
  /** Files that were attached to the card on another computer, so they don't exist here. */
  missingFiles?: readonly string[];
}

/** Returns the texts to type into a new agent, in order. */
export function buildFocusFirstPrompt(
  session: FocusSession,
  { designSkill = "", labBlock = "", adoptedCard, missingFiles = [] }: SetUpExtras = {},
): string[] {
  const name = session.name.replace(/[\u0000-\u001f\u007f-\u009f]+/g, " ").trim();
  const lines = [
    name && `/rename ${name}`,
    session.color ? `/color ${session.color}` : "",
    toolsLine(session),
    designSkill,
    labBlock,
    session.frontloadedContext,
    adoptedCard ? cardText(adoptedCard, missingFiles) : "",
  ];
  return lines.map((line) => line.trim()).filter(Boolean);
}

function toolsLine({ skills, mcpServers, detectedMcp }: FocusSession): string {
  const servers = [...mcpServers.map((server) => server.name), ...detectedMcp];
  const sentences = [
    skills.length > 0 ? `Load these skills for this session: ${skills.join(", ")}.` : "",
    servers.length > 0 ? `Use these MCP servers when relevant: ${servers.join(", ")}.` : "",
  ];
  return sentences.filter(Boolean).join(" ");
}

function cardText(
  { title = "", prompt = "", notes = "" }: NonNullable<SetUpExtras["adoptedCard"]>,
  missingFiles: readonly string[],
): string {
  const parts = [
    prompt.trim() && `Task prompt from the card:\n${prompt.trim()}`,
    missingFiles.length > 0 && `These files of the card are not on this computer: ${missingFiles.join(", ")}`,
    notes.trim() && `Card notes:\n${notes.trim()}`,
  ].filter(Boolean);
  if (parts.length === 0) return "";
  return [`This session tracks the adopted board card "${title}".`, ...parts].join("\n\n");
}
