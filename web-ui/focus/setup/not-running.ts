/*
 * Holds the rules for a session that isn't running, apart from the components that show them:
 * which start action is offered, and which badges sum up its settings. The functions only read the
 * session passed in, so they can be tested without rendering.
 */
import type { FocusSession } from "../../../common/records/focus-session.js";
import { counted } from "../../kit/counted.js";
import { shortModelLabel } from "../model/texts.js";

/** How a session that isn't running can be started. */
export type StartAction = "hidden" | "resume" | "spawn";

export function startAction(
  { isTemplate, runtime }: Pick<FocusSession, "isTemplate" | "runtime">,
  canResume: boolean,
): StartAction {
  // Check this first: a template must not be started, even if canResume is true.
  if (isTemplate) return "hidden";
  // A local model ignores canResume, so it gets "spawn" in either case.
  return runtime === "claude" && canResume ? "resume" : "spawn";
}

export function subagentBadge(
  session: Pick<FocusSession, "subagentModel" | "subagentModelForce">,
): string | null {
  // Without a model there is no badge, even if subagentModelForce is set.
  if (!session.subagentModel) return null;
  return `subagents ${shortModelLabel(session.subagentModel)}${session.subagentModelForce ? ", all" : ""}`;
}

export interface SetupBadge {
  label: string;
  isWarning?: boolean;
}

/** Describes the settings with which the agent would start. */
export function setupBadges(session: FocusSession): SetupBadge[] {
  // Return early, because the badges below describe settings of Claude. A local session with
  // skills still gets a single badge.
  if (session.runtime === "local") {
    return [{ label: `local LLM ${session.localLlm?.model ?? "not configured"}` }];
  }
  const { model, effort, skills, frontloadedContext } = session;
  // Only the length is used, so one detected and one custom server give "2 MCP servers".
  const servers = [...session.detectedMcp, ...session.mcpServers];
  // A setting that isn't in use leaves a null, false or empty string here, which flatMap drops
  // below. The order is the order on screen.
  const labels = [
    shortModelLabel(model),
    effort && `effort ${effort}`,
    subagentBadge(session),
    skills.length > 0 && counted(skills.length, "skill"),
    servers.length > 0 && counted(servers.length, "MCP server"),
    frontloadedContext.trim() && "front-loaded context",
  ];
  const badges: SetupBadge[] = labels.flatMap((label) => (label ? [{ label }] : []));
  const permission = session.dangerouslySkipPermissions
    ? { label: "skips permissions", isWarning: true }
    : { label: "asks permission" };
  return [...badges, permission];
}
