import { useMemo, useState } from "react";
import { appearLate } from "../../kit/appear-late.js";
import { Badge } from "../../kit/badge.js";
import { obstacleProps } from "../../kit/button.js";
import { counted } from "../../kit/counted.js";
import { Icon } from "../../kit/icon.js";
import { Input } from "../../kit/input.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { rpc } from "../../kit/rpc.js";
import { ScreenColumn } from "../../kit/screen-column.js";
import { FilterBar } from "../../kit/screen-header.js";
import { useNow } from "../../shell/clock.js";
import { useMyCloudName, useMyIdentitySub } from "../../shell/cloud-user.js";
import { FailedRead } from "../failed-read.js";
import {
  type CardComments,
  type CommentFilter,
  filterComments,
  groupComments,
  type ProjectComments,
} from "./all-comments.js";
import { CommentFilterRow, NO_FILTER } from "./comment-filter-row.js";
import { CommentRow } from "./comment-row.js";

const POLL_MS = 15_000;
const MAX_COMMENTS = 300;
const SEARCH = "Search comments, cards, projects, authors...";

export interface GlobalCommentsViewProps {
  onOpenCard: (projectSlug: string, cardId: string) => void;
}

/** The team's comments on the cards of all projects. */
export function GlobalCommentsView({ onOpenCard }: GlobalCommentsViewProps) {
  const [filter, setFilter] = useState<CommentFilter>(NO_FILTER);
  const query = rpc.board.allComments.useQuery({ limit: MAX_COMMENTS }, { refetchInterval: POLL_MS });
  const { data: comments, refetch } = query;
  const failure = useReadFailure(query);
  const name = useMyCloudName();
  const sub = useMyIdentitySub();
  const now = useNow();
  const viewer = { name, sub };
  const shown = useMemo(
    () => filterComments(comments ?? [], filter, { name, sub }, now),
    [comments, filter, name, sub, now],
  );
  const projects = useMemo(() => groupComments(shown), [shown]);
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <FilterBar
        search={
          <Input
            type="search"
            value={filter.search}
            placeholder={SEARCH}
            aria-label={SEARCH}
            onChange={(event) => setFilter({ ...filter, search: event.target.value })}
          />
        }
      >
        <CommentFilterRow
          comments={comments}
          filter={filter}
          onFilter={setFilter}
          viewer={viewer}
          now={now}
        />
      </FilterBar>
      <FailedRead text={failure} onTryAgain={refetch} />
      {comments ? (
        <ScreenColumn width="reading">
          <p className="digits text-label text-faint">
            {`Showing ${shown.length} of ${comments.length} · ${counted(projects.length, "project")} with discussion · refreshes every 15s`}
          </p>
          {projects.length === 0 && <Nothing isSearch={filter.search.trim() !== ""} />}
          {projects.map((project) => (
            <ProjectSection
              key={project.slug}
              project={project}
              onOpenCard={(cardId) => onOpenCard(project.slug, cardId)}
            />
          ))}
        </ScreenColumn>
      ) : (
        !failure && <p className={`p-4 text-muted ${appearLate}`}>Loading comments...</p>
      )}
    </div>
  );
}

function Nothing({ isSearch }: { isSearch: boolean }) {
  return (
    <div className="flex flex-col items-center gap-1 px-6 py-20 text-center">
      <p className="font-medium">{isSearch ? "No comments match this search." : "No comments yet."}</p>
      <p className="max-w-[60ch] text-muted">
        {isSearch
          ? "Try a different query or clear the search."
          : "Open any card and write under Comments to start a thread. What clients write on designs is under Sites → Reviews."}
      </p>
    </div>
  );
}

interface ProjectSectionProps {
  project: ProjectComments;
  onOpenCard: (cardId: string) => void;
}

function ProjectSection({ project: { slug, name, cards }, onOpenCard }: ProjectSectionProps) {
  const here = rpc.project.list.useQuery().data;
  const isElsewhere = here?.every((project) => project.slug !== slug) === true;
  const total = cards.reduce((sum, { comments }) => sum + comments.length, 0);
  return (
    <section aria-label={name}>
      <div className="flex items-baseline gap-3">
        <h3 className="min-w-0 truncate text-title" title={name}>
          {name}
        </h3>
        <p className="digits shrink-0 text-label text-faint">
          {`${counted(cards.length, "card")} · ${total} comments`}
        </p>
      </div>
      <div className="mt-2 flex flex-col gap-3">
        {cards.map((card) => (
          <CardBlock key={card.id} card={card} isElsewhere={isElsewhere} onOpen={() => onOpenCard(card.id)} />
        ))}
      </div>
    </section>
  );
}

interface CardBlockProps {
  card: CardComments;
  /** Whether the card's project is missing on this machine, so that the card can't be opened. */
  isElsewhere: boolean;
  onOpen: () => void;
}

function CardBlock({ card, isElsewhere, onOpen }: CardBlockProps) {
  const { title, columnId, comments } = card;
  return (
    <article aria-label={title} className="rounded-card border border-hairline bg-surface-1 shadow-card">
      <button
        type="button"
        title={title}
        onClick={onOpen}
        {...(isElsewhere && obstacleProps("Join this project to open the card"))}
        className="focus-inset group/open flex min-h-10 w-full items-center gap-2.5 rounded-card px-4 text-left transition-colors not-aria-disabled:hover:bg-surface-2 aria-disabled:cursor-default"
      >
        <span className="min-w-0 truncate font-medium">{title}</span>
        {columnId && <Badge>{columnId.replace(/[-_]/g, " ")}</Badge>}
        <span className="digits ml-auto flex shrink-0 items-center gap-1.5 pl-3 text-label text-faint group-not-aria-disabled/open:group-hover/open:text-ink">
          {`${counted(comments.length, "comment")} · ${isElsewhere ? "Join this project to open the card" : "open"}`}
          {!isElsewhere && <Icon name="arrow-right" className="size-3" />}
        </span>
      </button>
      <ol className="flex flex-col gap-3 border-t border-hairline px-4 py-3">
        {comments.map((comment) => (
          <li key={comment.id}>
            <CommentRow comment={comment} withTime={false} />
          </li>
        ))}
      </ol>
    </article>
  );
}
