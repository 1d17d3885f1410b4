import type { AppConfig } from "../../../common/records/config.js";
import { marrowbyCredentials } from "../../store/tokens/marrowby.js";

/** Names of environment variables with tokens of the team's services. The agent's MCP servers read them. */
export const CLOUD_TOKEN = "VOXBURY_API_TOKEN";
const TICKET_TOKEN = "MARROWBY_API_TOKEN";

/** Returns the environment without the tokens of the team's services, for agents that read text from strangers. */
export function stripInternalEnv(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const { [CLOUD_TOKEN]: _cloud, [TICKET_TOKEN]: _ticket, ...rest } = env;
  return rest;
}

/** Returns the environment variable with the ticket service's token. Empty if the service isn't set up. */
export function marrowbyTokenEnv(
  config: Pick<AppConfig, "marrowbyBaseUrl" | "marrowbyApiToken">,
): Record<string, string> {
  const credentials = marrowbyCredentials(config);
  return credentials ? { [TICKET_TOKEN]: credentials.apiToken } : {};
}
