/**
 * The built-in addresses of outside services. The setting or environment variable in an address's comment replaces it.
 * If an address isn't known yet, its host ends in ".invalid", which never resolves, so that no token reaches a
 * stranger.
 */
export const ENDPOINTS = {
  /** Ticket and time service; setting `marrowbyBaseUrl`. */
  marrowby: "https://marrowby.invalid",
  /** Identity service; setting `quellanBaseUrl` or QUELLAN_BASE_URL. */
  quellan: "https://quellan.invalid",
  /** Time tracker; PLENARA_CLOCKIFY_API_URL. */
  clockify: "https://api.clockify.me/api/v1",
  /** The page where the user signs in to Google; PLENARA_GOOGLE_ACCOUNTS_URL. */
  googleAccounts: "https://accounts.google.com",
  /** The web app of Google Ads; PLENARA_GOOGLE_ADS_URL. */
  googleAds: "https://ads.google.com",
  /** Google's tokens, mail and files; PLENARA_GOOGLE_OAUTH_URL, PLENARA_GMAIL_URL, PLENARA_DRIVE_URL. */
  googleOAuth: "https://oauth2.googleapis.com",
  gmail: "https://gmail.googleapis.com",
  drive: "https://www.googleapis.com",
  /** Old copies of web pages, and the list of these copies; PLENARA_ARCHIVE_URL, PLENARA_ARCHIVE_INDEX_URL. */
  archive: "https://archive.org",
  archiveIndex: "https://web.archive.org",
  /** Account service of the agent's vendor; PLENARA_CLAUDE_API_URL. */
  claudeApi: "https://api.anthropic.com",
  /** The vendor's installers of the agent; PLENARA_CLAUDE_INSTALL_URL. */
  claudeInstaller: "https://claude.ai/install.sh",
  claudeWindowsInstaller: "https://claude.ai/install.ps1",
  /** Lists the agent's releases; PLENARA_GITHUB_API_URL. */
  githubApi: "https://api.github.com",
  githubHost: "github.com",
  /** Forwards what visitors write into a website's form. Deploys search pages for this host. */
  formSubmitHost: "formsubmit.co",
  /** Older published previews each have a host below this one. */
  staticPagesHost: "pages.dev",
  gitlabHost: "gitlab.com",
} as const;
