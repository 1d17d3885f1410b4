import type { AppConfig } from "../../../common/records/config.js";
import { marrowbyCredentials } from "../../store/tokens/marrowby.js";

/** Tokens of the team's own services, by the names under which the agent's MCP servers look for them. */
export const CLOUD_TOKEN = "VOXBURY_API_TOKEN";
const TICKET_TOKEN = "MARROWBY_API_TOKEN";

/** For agents that work on words of strangers: without the tokens of the team's services. */
export function stripInternalEnv(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const { [CLOUD_TOKEN]: _cloud, [TICKET_TOKEN]: _ticket, ...rest } = env;
  return rest;
}

/** The ticket service's token for the agent's environment; nothing when that service is not set up. */
export function marrowbyTokenEnv(
  config: Pick<AppConfig, "marrowbyBaseUrl" | "marrowbyApiToken">,
): Record<string, string> {
  const credentials = marrowbyCredentials(config);
  return credentials ? { [TICKET_TOKEN]: credentials.apiToken } : {};
}
