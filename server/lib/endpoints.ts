/**
 * The addresses of outside services that are built in. Each can be replaced by its setting. Where no address
 * is known yet the host ends in ".invalid", which no resolver answers, so that no token reaches a stranger.
 */
export const ENDPOINTS = {
  /** Ticket and time service; setting `marrowbyBaseUrl`. */
  marrowby: "https://marrowby.invalid",
  /** Identity service; setting `quellanBaseUrl` or QUELLAN_BASE_URL. */
  quellan: "https://quellan.invalid",
} as const;
