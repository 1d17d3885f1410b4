/** The part of the page's configuration that shows whether a team cloud is connected. */
interface CloudConfig {
  cloud?: { enabled?: boolean; workersUrl?: string };
  /** Which tokens the server has. The tokens themselves never reach the page. */
  mintedTokens?: { brain?: boolean };
}

export function isCloudEnabled(config: CloudConfig | null | undefined): boolean {
  const { enabled, workersUrl } = config?.cloud ?? {};
  return enabled === true && !!workersUrl?.trim() && config?.mintedTokens?.brain === true;
}
