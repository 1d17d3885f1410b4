import type { AgentId } from "../../../common/agent-ids.js";
import type { Effort } from "../../../common/records/board.js";
import type { TrustScope } from "../../store/trust/types.js";
import { claudeInstallLine } from "./install-claude.js";

/** The options for a new session. If one is undefined, the agent uses its own default. */
export interface AgentStart {
  model?: string;
  effort?: Effort;
  /** The id for the new conversation. */
  sessionId?: string;
}

/** A coding agent that cards can run on. */
export interface AgentDescriptor {
  id: AgentId;
  label: string;
  /** The name of the agent's program. */
  bin: string;
  args(start: AgentStart): string[];
  nameArgs(title: string): string[];
  resume: "session-id";
  mcp: "native";
  /** Whether the agent stores its conversations in files that we can find. */
  transcript: boolean;
  reportsUsage: boolean;
  /**
   * Which of a folder's files this agent would run or obey. The user has to trust them before the agent starts there.
   */
  trustScope: Exclude<TrustScope, "git">;
  /** The command to show if the agent is missing or not signed in. */
  install: string;
}

const claude: AgentDescriptor = {
  id: "claude",
  label: "Claude Code",
  bin: "claude",
  args({ model, effort, sessionId }) {
    return [
      ...modelArgs(model),
      ...(effort && effort !== "auto" ? ["--effort", effort] : []),
      ...(sessionId ? ["--session-id", sessionId] : []),
    ];
  },
  nameArgs(title) {
    const name = cleanAgentTitle(title);
    return name ? ["--name", name] : [];
  },
  resume: "session-id",
  mcp: "native",
  transcript: true,
  reportsUsage: true,
  trustScope: "all",
  install: claudeInstallLine(process.platform),
};

const cursor: AgentDescriptor = {
  id: "cursor",
  label: "Cursor",
  bin: "cursor-agent",
  args: ({ model }) => [...modelArgs(model), "--trust"],
  nameArgs: () => [],
  resume: "session-id",
  mcp: "native",
  transcript: false,
  reportsUsage: false,
  trustScope: "cursor",
  install: "curl https://cursor.com/install -fsS | bash && cursor-agent login",
};

export const AGENTS: readonly AgentDescriptor[] = [claude, cursor];

/** Returns the agent with this id, or Claude if the id is empty or unknown. */
export function getAgentDescriptor(id?: string | null): AgentDescriptor {
  return AGENTS.find((agent) => agent.id === id?.trim()) ?? claude;
}

/** A card without an agent runs on Claude, so an empty id counts as registered. */
export function isRegisteredAgent(id?: string | null): boolean {
  const name = id?.trim();
  return !name || AGENTS.some((agent) => agent.id === name);
}

const MAX_TITLE_CHARACTERS = 60;

/** Returns a card's title as a name for the agent's session. Empty if nothing readable is left. */
export function cleanAgentTitle(title: string): string {
  const words = title
    .replace(/[\u0000-\u001f\u007f-\u009f]/g, " ")
    .replace(/\s+/g, " ")
    .trim();
  // Cut between whole characters, because half an emoji isn't valid text.
  return [...words].slice(0, MAX_TITLE_CHARACTERS).join("").trim();
}

export function modelArgs(model: string | undefined): string[] {
  const name = model?.trim();
  return name ? ["--model", name] : [];
}
