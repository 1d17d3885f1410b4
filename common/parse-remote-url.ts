export interface IssueRemote {
  provider: "github" | "gitlab";
  /** "owner/name". On GitLab, groups may come before it. */
  repo: string;
}

const WEB_OR_SSH = /^.*?(?:https?|ssh):\/\/(?:[^/@]*@)?([^/:]+)(?::\d+)?\/+(.+)$/s;
const SCP_FORM = /^.*?git@([^@/:]+)[:/]\/*(.+)$/s;

/**
 * Finds a repository's name on GitHub or GitLab. Recognises a company's own server by its host name. Null for any other
 * server.
 */
export function parseRemoteUrl(url: string): IssueRemote | null {
  const address = url.trim().replace(/\.git$/i, "");
  const [, host = "", repo = ""] = WEB_OR_SSH.exec(address) ?? SCP_FORM.exec(address) ?? [];
  const name = host.toLowerCase();
  if (name.includes("github")) return { provider: "github", repo };
  return name.includes("gitlab") ? { provider: "gitlab", repo } : null;
}
