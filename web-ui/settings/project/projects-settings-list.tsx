/*
 * Shows a searchable list of projects whose cards expand to their settings. The search text and
 * the set of expanded ids live in the list, so cards hold no open state and report clicks upwards.
 * An expanded card mounts its settings panel only once the card's container has been seen, and
 * passes on whether it is in view so that polls can pause. Adding and removing projects is left to
 * the parent.
 */
import { useId, useRef, useState } from "react";
import { Button } from "../../kit/button.js";
import { counted } from "../../kit/counted.js";
import { Failure } from "../../kit/failure.js";
import { Icon } from "../../kit/icon.js";
import { SearchInput } from "../../kit/search-input.js";
import { openProjectBoard } from "../../shell/window-events.js";
import type { ProjectGroupProps, ProjectRecord } from "./groups.js";
import { InView } from "./in-view.js";
import { ProjectSettingsPanel } from "./project-settings-panel.js";
import { matchingProjects } from "./search-projects.js";
import { useSeen } from "./use-seen.js";

interface ProjectsSettingsListProps {
  projects: readonly ProjectRecord[];
  /** The id of the project that was just added. */
  added: string | null;
  /** Returns the reason why a project couldn't be removed. Null if there is none. */
  refusalOf: (id: string) => string | null;
  onRemove: (project: ProjectRecord) => void;
  onAdd: () => void;
}

export function ProjectsSettingsList(props: ProjectsSettingsListProps) {
  const { projects, added, refusalOf, onRemove, onAdd } = props;
  // Kept as typed and trimmed only where it is used, so spaces can be typed. A search of only
  // spaces lists all projects and shows no count.
  const [search, setSearch] = useState("");
  // Holds ids, not positions, so cards stay open when the search or a reload changes the list.
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set());
  const addButton = (
    <Button type="button" size="sm" onClick={onAdd}>
      + Add project
    </Button>
  );
  // Must come after the hooks above, because React needs the same hooks on each render, and the
  // list can become empty or gain its first project.
  if (projects.length === 0) {
    return (
      <div className="flex flex-col items-start gap-3">
        <p className="text-muted">No projects registered.</p>
        {addButton}
      </div>
    );
  }
  const listed = matchingProjects(projects, search);
  // Looks only at the projects that match the search. It is also true for an empty list, but the
  // button that uses it is hidden then.
  const isAllExpanded = listed.every(({ id }) => expanded.has(id));
  // Opens or closes the given projects and leaves the others alone. With a and b open, toggling b
  // and c open gives a, b, c, and toggling them closed gives only a. "Collapse all" during a
  // search therefore keeps open projects that don't match.
  const toggle = (ids: readonly string[], isOpen: boolean) => {
    const others = [...expanded].filter((id) => !ids.includes(id));
    // A new Set is needed, because React skips the update if it gets the same object back.
    setExpanded(new Set(isOpen ? [...others, ...ids] : others));
  };
  return (
    <div className="flex flex-col gap-3">
      <SearchBox count={projects.length} value={search} onChange={setSearch} />
      <div className="flex flex-wrap items-center gap-2">
        <p role="status" className="mr-auto text-label text-muted">
          {search.trim() && `${listed.length} of ${projects.length} match`}
        </p>
        {listed.length > 0 && (
          <Button
            type="button"
            size="sm"
            variant="ghost"
            onClick={() =>
              toggle(
                listed.map(({ id }) => id),
                !isAllExpanded,
              )
            }
          >
            {isAllExpanded ? "Collapse all" : "Expand all"}
          </Button>
        )}
        {addButton}
      </div>
      {listed.length === 0 && <p className="text-muted">{`No projects match "${search.trim()}".`}</p>}
      {listed.map((project) => (
        <ProjectCard
          key={project.id}
          project={project}
          isNew={project.id === added}
          isExpanded={expanded.has(project.id)}
          onToggle={() => toggle([project.id], !expanded.has(project.id))}
          refusal={refusalOf(project.id)}
          onRemove={() => onRemove(project)}
        />
      ))}
    </div>
  );
}

interface SearchBoxProps {
  count: number;
  value: string;
  onChange: (value: string) => void;
}

/**
 * The same text serves as placeholder and accessible name, since the input has no visible label.
 * The count is that of all projects, not of the matches.
 */
function SearchBox({ count, value, onChange }: SearchBoxProps) {
  const placeholder = `Search ${counted(count, "project")}…`;
  return <SearchInput value={value} placeholder={placeholder} aria-label={placeholder} onChange={onChange} />;
}

interface ProjectCardProps extends ProjectGroupProps {
  /**
   * Adds a button that opens the project's board.
   */
  isNew: boolean;
  isExpanded: boolean;
  onToggle: () => void;
  /**
   * Shown below the header even while the card is collapsed, because a project can be removed
   * without expanding it.
   */
  refusal: string | null;
  onRemove: () => void;
}

/**
 * Collapsing unmounts the panel, so its own state is lost and it opens on the Sync tab again. For
 * the same reason, `aria-controls` is set only while expanded: otherwise it would name an element
 * that doesn't exist.
 */
function ProjectCard({ project, isNew, isExpanded, onToggle, refusal, onRemove }: ProjectCardProps) {
  // Unique for each card, so several panels can be open without sharing an id.
  const panelId = useId();
  const { name, repoPath } = project;
  return (
    <section aria-label={name} className="rounded-card border border-hairline">
      <div className="flex items-center gap-2 pr-2">
        <button
          type="button"
          aria-expanded={isExpanded}
          aria-controls={isExpanded ? panelId : undefined}
          onClick={onToggle}
          className="focus-inset flex min-w-0 flex-1 items-center gap-2.5 rounded-card px-3 py-2 text-left"
        >
          <Icon name={isExpanded ? "chevron-down" : "chevron-right"} className="size-3 shrink-0 text-muted" />
          <span className="min-w-0">
            <span className="block truncate font-medium">{name}</span>
            <span className="block truncate text-label text-muted" title={repoPath || undefined}>
              {repoPath || "(no local path)"}
            </span>
          </span>
        </button>
        {isNew && (
          <Button type="button" size="sm" variant="primary" onClick={() => openProjectBoard(project.id)}>
            Open its board
          </Button>
        )}
        <Button type="button" size="sm" variant="ghost" aria-label={`Remove ${name}`} onClick={onRemove}>
          Remove
        </Button>
      </div>
      <Failure className="px-3 pb-2 text-label">{refusal}</Failure>
      {isExpanded && (
        <div id={panelId} className="border-t border-hairline px-4 pt-2 pb-4">
          <SeenPanel project={project} />
        </div>
      )}
    </section>
  );
}

/** Loads a project's settings only when they are visible, because all projects can be open at once. */
function SeenPanel({ project }: ProjectGroupProps) {
  // The observed element is always rendered, even before the settings are. Its minimum height
  // keeps panels that are still empty from collapsing, which would bring many of them into view
  // together.
  const container = useRef<HTMLDivElement>(null);
  // `isSeen` decides whether the panel is mounted at all. `isInView` only goes to the context,
  // where a false value stops the polls of a mounted panel.
  const { isSeen, isInView } = useSeen(container);
  return (
    <div ref={container} className="min-h-80">
      <InView value={isInView}>{isSeen && <ProjectSettingsPanel project={project} />}</InView>
    </div>
  );
}
