import type { ReactNode } from "react";
import { Badge, MonoText } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { ExternalLink } from "../../kit/external-link.js";
import { Icon } from "../../kit/icon.js";
import { rpc } from "../../kit/rpc.js";
import { useAge } from "../../shell/clock.js";
import { pullRequestAge } from "./ages.js";
import { ChecksDot, type PullRequest } from "./checks-dot.js";

const POLL_MS = 60_000;
const FRESH_MS = 30_000;

/** Lists the project's open pull requests on GitHub, or explains why it can't. */
export function OpenPullRequests({ slug }: { slug: string }) {
  const query = rpc.project.gitOpenPRs.useQuery({ slug }, { refetchInterval: POLL_MS, staleTime: FRESH_MS });
  const { data: answer, isPending, refetch } = query;
  if (!answer) return isPending ? <Line>Loading open PRs…</Line> : null;
  switch (answer.kind) {
    case "no-gh":
      return (
        <Line>
          <Strong>GitHub CLI not installed.</Strong> Install with <Command>brew install gh</Command> then{" "}
          <Command>gh auth login</Command> to see open PRs here.
        </Line>
      );
    case "not-authed":
      return (
        <Line>
          <Strong>gh isn't logged in.</Strong> Run <Command>gh auth login</Command> in your terminal.
        </Line>
      );
    case "no-remote":
      return <Line>This project has no GitHub remote configured — no PRs to show.</Line>;
    case "error":
      return (
        <Line>
          <span className="text-blocked">
            <strong className="font-medium">gh error:</strong> {answer.message}
          </span>
        </Line>
      );
    case "ok":
      if (answer.prs.length === 0) return <Line>No open pull requests.</Line>;
      return <PullRequests prs={answer.prs} onRefresh={() => void refetch()} />;
  }
}

interface PullRequestsProps {
  prs: readonly PullRequest[];
  onRefresh: () => void;
}

function PullRequests({ prs, onRefresh }: PullRequestsProps) {
  return (
    <section
      aria-label="Open pull requests"
      className="@container flex max-h-[40%] shrink-0 flex-col border-b border-hairline"
    >
      <header className="flex min-h-10 items-center gap-2 px-4">
        <h3 className="digits font-medium">{`Open Pull Requests — ${prs.length}`}</h3>
        <Button type="button" variant="ghost" size="sm" title="Refresh" onClick={onRefresh}>
          <Icon name="refresh" className="size-3" /> Refresh
        </Button>
      </header>
      <ul className="min-h-0 overflow-y-auto px-2 pb-2">
        {prs.map((pullRequest) => (
          <li key={pullRequest.number}>
            <PullRequestRow pullRequest={pullRequest} />
          </li>
        ))}
      </ul>
    </section>
  );
}

function PullRequestRow({ pullRequest }: { pullRequest: PullRequest }) {
  const { number, title, url, isDraft, headRef, baseRef, author, updatedAt, checks } = pullRequest;
  const age = useAge((now) => pullRequestAge(updatedAt, now));
  return (
    <ExternalLink
      href={url}
      title={`#${number} · ${title}`}
      className="focus-inset flex h-8 items-center gap-2.5 rounded-control px-2 transition-colors hover:bg-surface-2"
    >
      <ChecksDot state={checks} />
      <MonoText className="digits shrink-0">{`#${number}`}</MonoText>
      {isDraft && <Badge>Draft</Badge>}
      <span className="min-w-0 flex-1 truncate">{title}</span>
      <MonoText title={`${headRef} → ${baseRef}`} className="hidden max-w-48 truncate @xl:block">
        {headRef}
      </MonoText>
      {author && (
        <span className="hidden max-w-32 truncate text-label text-muted @2xl:block">{`@${author}`}</span>
      )}
      <time
        dateTime={updatedAt}
        title={updatedAt}
        className="digits hidden w-16 shrink-0 text-right text-label text-faint @3xl:block"
      >
        {age}
      </time>
    </ExternalLink>
  );
}

function Line({ children }: { children: ReactNode }) {
  return <p className="shrink-0 border-b border-hairline px-4 py-2.5 text-muted wrap-anywhere">{children}</p>;
}

function Strong({ children }: { children: string }) {
  return <strong className="font-medium text-ink">{children}</strong>;
}

function Command({ children }: { children: string }) {
  return <code className="rounded-control bg-surface-2 px-1 py-0.5 font-mono text-label">{children}</code>;
}
