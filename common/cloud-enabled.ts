/** As much of the configuration, as the page gets it, as tells whether a team cloud is connected. */
interface CloudConfig {
  cloud?: { enabled?: boolean; workersUrl?: string };
  /** Which tokens the server holds; their values never reach the page. */
  mintedTokens?: { brain?: boolean };
}

export function isCloudEnabled(config: CloudConfig | null | undefined): boolean {
  const { enabled, workersUrl } = config?.cloud ?? {};
  return enabled === true && !!workersUrl?.trim() && config?.mintedTokens?.brain === true;
}
