import type { FocusSession } from "../../../common/records/focus-session.js";
import { claudeBaseDirArgs, claudeBaseDirOf } from "../../agents/agent/base-folder.js";

/** "fresh" starts a new conversation, "resume" continues an earlier one. */
export type SpawnMode = "fresh" | "resume";

interface AgentStart {
  mode: SpawnMode;
  mcpConfig: string | null;
  /** The id for a new conversation. */
  freshId: string;
  /**
   * A folder whose instructions and settings the agent gets in addition to those of its working folder. The session's
   * own choice has priority.
   */
  claudeBaseDir: string | undefined;
}

/** Returns the arguments and environment variables for a session's agent. */
export function buildFocusClaudeArgs(
  session: FocusSession,
  { mode, mcpConfig, freshId, claudeBaseDir }: AgentStart,
): { args: string[]; env: Record<string, string> } {
  const base = claudeBaseDirArgs(
    claudeBaseDirOf({ claudeBaseDir: session.claudeWorkingBaseDir }, { claudeBaseDir }),
  );
  const { effort, subagentModel } = session;
  const model = session.model.trim();
  return {
    args: [
      ...(session.dangerouslySkipPermissions ? ["--dangerously-skip-permissions"] : []),
      ...(mcpConfig ? ["--mcp-config", mcpConfig] : []),
      ...base.args,
      ...(model ? ["--model", model] : []),
      ...(effort ? ["--effort", effort] : []),
      ...(mode === "resume" ? ["--resume", conversationToResume(session)] : ["--session-id", freshId]),
    ],
    env: {
      ...base.env,
      CLAUDE_CODE_DISABLE_BG_EXIT_HANDOFF: "1",
      ...(subagentModel && { CLAUDE_CODE_SUBAGENT_MODEL: subagentModel }),
      ...(subagentModel && session.subagentModelForce && { CLAUDE_CODE_SUBAGENT_MODEL_FORCE: "1" }),
    },
  };
}

function conversationToResume({ claudeSessionId }: FocusSession): string {
  if (!claudeSessionId) throw new Error("Cannot resume: no captured claude session id");
  return claudeSessionId;
}
