import type { AgentsContext } from "../../agents/context.js";

export async function loadCustomerKnowledge(
  _ctx: AgentsContext,
  _projects: readonly string[],
  _query: string,
): Promise<string> {
  return "";
}
