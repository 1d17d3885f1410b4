/*
 * Requests the git and GitHub state of a session and draws it as two header badges. The rules in
 * githubBadge and branchBadge choose the text and tone, or null for no badge; the components fetch
 * the data and pick the elements.
 */
import { Badge } from "../../kit/badge.js";
import { ExternalLink } from "../../kit/external-link.js";
import { Icon } from "../../kit/icon.js";
import { rpc } from "../../kit/rpc.js";
import { branchBadge, githubBadge } from "./badge-rules.js";

const GITHUB_FRESH_MS = 60_000;
const PULL_REQUEST_POLL_MS = 60_000;
/**
 * The options for the badges' requests. A badge has no room for an error, so it isn't shown until there is a response.
 */
const QUIET = { retry: false, refetchOnWindowFocus: true } as const;

const githubTones = { ok: "running", warn: "warn", off: "neutral" } as const;

/**
 * Both badges use this with the same input, so they share one cached response. While it is fresh,
 * returning to the window doesn't request it again.
 */
function useGithub(sessionId: string) {
  return rpc.focus.git.github.useQuery({ sessionId }, { ...QUIET, staleTime: GITHUB_FRESH_MS });
}

export function GithubBadge({ sessionId }: { sessionId: string }) {
  const { data } = useGithub(sessionId);
  const badge = data && githubBadge(data);
  if (!badge) return null;
  const { tone, label, title } = badge;
  return (
    <Badge tone={githubTones[tone]} title={title}>
      <Icon name="github" />
      <span className="max-w-56 truncate">{label}</span>
    </Badge>
  );
}

export function BranchBadge({ sessionId }: { sessionId: string }) {
  const { data: status } = rpc.focus.git.status.useQuery({ sessionId }, QUIET);
  const options = { ...QUIET, refetchInterval: PULL_REQUEST_POLL_MS };
  const { data: pr } = rpc.focus.git.pr.useQuery({ sessionId }, options);
  const { data: github } = useGithub(sessionId);
  // Waits for all three responses, as branchBadge weighs them together. Without the lookup, a
  // branch with a pull request but no upstream would read "Publish branch".
  if (!status?.isRepo || !pr || !github) return null;
  const badge = branchBadge(status, pr.base, pr.lookup, github.remote);
  if (!badge) return null;
  const { label, title, tone, url } = badge;
  const text = <span className="max-w-72 truncate">{label}</span>;
  // Only pull request badges carry a url. The others have null and point to the Changes tab
  // instead.
  if (url) {
    return (
      <ExternalLink href={url} title={title} className="rounded-pill">
        <Badge tone={tone}>{text}</Badge>
      </ExternalLink>
    );
  }
  return (
    <Badge tone={tone} title={`${title} Fetch, Pull, Push and Open pull request are in the Changes tab.`}>
      {text}
    </Badge>
  );
}
