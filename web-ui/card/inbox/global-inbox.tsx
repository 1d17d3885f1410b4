import { useMemo, useState } from "react";
import { appearLate } from "../../kit/appear-late.js";
import { CountBadge } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { EmptyList } from "../../kit/empty-list.js";
import { Input } from "../../kit/input.js";
import { Spinner } from "../../kit/loading.js";
import { ScreenColumn } from "../../kit/screen-column.js";
import { FilterBar } from "../../kit/screen-header.js";
import { openDocumentation } from "../../shell/documentation.js";
import { useWaitingCards } from "../../shell/sessions/active-sessions.js";
import { useMe } from "../../shell/use-me.js";
import { FailedRead } from "../failed-read.js";
import { setInboxCollapsed, useInboxCollapsed } from "./folded-projects.js";
import {
  cardsOfView,
  groupInbox,
  type InboxViewId,
  inboxViews,
  projectKeyOf,
  searchInbox,
} from "./inbox-cards.js";
import { InboxProjectSection } from "./inbox-project.js";
import { useInbox } from "./use-inbox.js";

const SEARCH = "Search title, card id, prompt, or project...";

export interface GlobalInboxProps {
  onOpenCard: (projectSlug: string, cardId: string) => void;
  onOpenProject: (projectId: string) => void;
  onAddProject: () => void;
}

/** The open cards of every project, on this machine and in the team cloud. */
export function GlobalInbox({ onOpenCard, onOpenProject, onAddProject }: GlobalInboxProps) {
  const inbox = useInbox();
  const { cards, cloudProjects, isAdmin, isLoading, hasNoProject, onlyProject, tryAgain } = inbox;
  const waiting = useWaitingCards();
  const { me } = useMe();
  const isFolded = useInboxCollapsed();
  const [viewId, setViewId] = useState<InboxViewId>("all");
  const [search, setSearch] = useState("");
  const projects = useMemo(() => {
    const isWhole = viewId === "all" && search.trim() === "";
    return groupInbox(searchInbox(cardsOfView(cards, viewId, me), search), isWhole ? cloudProjects : []);
  }, [cards, cloudProjects, viewId, me, search]);
  const counts = useMemo(
    () => new Map(inboxViews.map(({ id }) => [id, cardsOfView(cards, id, me).length])),
    [cards, me],
  );
  // If this view is empty, also show the team cloud's error, because the view's cards may be among those that couldn't
  // be read.
  const failure = inbox.failure ?? (projects.length === 0 ? inbox.cloudFailure : null);
  const isUnknown = failure !== null && cards.length === 0;
  const nothing = search.trim()
    ? "No card matches. Done cards aren't searched here."
    : "Nothing in this view.";
  const foldAll = (fold: boolean) =>
    setInboxCollapsed(
      projects.map(({ slug }) => slug),
      fold,
    );

  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <FilterBar
        search={
          <Input
            type="search"
            value={search}
            placeholder={SEARCH}
            aria-label={SEARCH}
            data-help="home#search"
            onChange={(event) => setSearch(event.target.value)}
          />
        }
      >
        <div className="flex flex-wrap items-center justify-between gap-x-6 gap-y-2">
          {/* biome-ignore lint/a11y/useSemanticElements: browsers don't lay out a fieldset as a row. */}
          <div role="group" aria-label="View" data-help="home#filters" className="flex flex-wrap gap-1.5">
            {inboxViews.map(({ id, label, title, tone }) => (
              <Button
                key={id}
                type="button"
                size="sm"
                title={title}
                variant={id === viewId ? "primary" : "secondary"}
                aria-pressed={id === viewId}
                onClick={() => setViewId(id)}
              >
                {label} {!isUnknown && <CountBadge tone={tone}>{counts.get(id)}</CountBadge>}
              </Button>
            ))}
          </div>
          <div className="-mx-2.5 flex gap-1.5">
            <Button type="button" variant="ghost" size="sm" onClick={() => foldAll(false)}>
              Expand all
            </Button>
            <Button type="button" variant="ghost" size="sm" onClick={() => foldAll(true)}>
              Collapse all
            </Button>
            <Button
              type="button"
              variant="ghost"
              size="sm"
              title="How to use All Projects"
              onClick={() => openDocumentation("home")}
            >
              Help
            </Button>
          </div>
        </div>
      </FilterBar>
      <FailedRead text={failure} onTryAgain={tryAgain} />
      <ScreenColumn width="table" className="min-h-full gap-2!">
        {projects.map((project) => (
          <InboxProjectSection
            key={projectKeyOf(project)}
            project={project}
            isFolded={isFolded(project.slug)}
            isAdmin={isAdmin}
            waiting={waiting}
            onOpenCard={onOpenCard}
          />
        ))}
        {projects.length === 0 &&
          !failure &&
          (isLoading ? (
            <p className={`flex items-center justify-center gap-2 py-20 text-muted ${appearLate}`}>
              <Spinner /> Loading…
            </p>
          ) : hasNoProject || onlyProject ? (
            <EmptyList
              action={
                <Button
                  type="button"
                  variant="primary"
                  onClick={() => (onlyProject ? onOpenProject(onlyProject.id) : onAddProject())}
                >
                  {onlyProject ? `Open the board of ${onlyProject.name}` : "Add your first project"}
                </Button>
              }
            >
              {nothing}
            </EmptyList>
          ) : (
            <EmptyList>{nothing}</EmptyList>
          ))}
      </ScreenColumn>
    </div>
  );
}
