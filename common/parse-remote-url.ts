export interface IssueRemote {
  provider: "github" | "gitlab";
  /** "owner/name"; on GitLab there may be groups before it. */
  repo: string;
}

const WEB_OR_SSH = /^.*?(?:https?|ssh):\/\/(?:[^/@]*@)?([^/:]+)(?::\d+)?\/+(.+)$/s;
const SCP_FORM = /^.*?git@([^@/:]+)[:/]\/*(.+)$/s;

/** The place of a repository on a service that keeps issues; a server of one's own counts by its name. */
export function parseRemoteUrl(url: string): IssueRemote | null {
  const address = url.trim().replace(/\.git$/i, "");
  const [, host = "", repo = ""] = WEB_OR_SSH.exec(address) ?? SCP_FORM.exec(address) ?? [];
  const name = host.toLowerCase();
  if (name.includes("github")) return { provider: "github", repo };
  return name.includes("gitlab") ? { provider: "gitlab", repo } : null;
}
