import { type ReactNode, useMemo } from "react";
import { CountBadge } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { Select } from "../../kit/select.js";
import {
  type CommentFilter,
  commentedProjects,
  countByWhen,
  countByWho,
  isViewerKnown,
  type ProjectComment,
  type Viewer,
  type When,
  type Who,
} from "./all-comments.js";

const whenChoices: { key: When; label: string }[] = [
  { key: "all", label: "All time" },
  { key: "today", label: "Today" },
  { key: "week", label: "Last 7 days" },
];

const whoChoices: { key: Who; label: string; title: string }[] = [
  { key: "all", label: "Everyone", title: "Comments from all team members" },
  { key: "mine", label: "Mine", title: "Comments on cards assigned to me OR comments I posted" },
  { key: "fromMe", label: "From Me", title: "Comments I posted" },
];

const UNKNOWN_VIEWER = "Your name has not loaded from Quellan yet, so this filter is unavailable";

export const NO_FILTER: CommentFilter = { search: "", when: "all", who: "all", project: "" };

interface CommentFilterRowProps {
  /** All comments, from which each filter's number is counted. Undefined until they are loaded. */
  comments: readonly ProjectComment[] | undefined;
  filter: CommentFilter;
  onFilter: (filter: CommentFilter) => void;
  viewer: Viewer;
  now: number;
}

export function CommentFilterRow({ comments, filter, onFilter, viewer, now }: CommentFilterRowProps) {
  const projects = useMemo(() => commentedProjects(comments ?? []), [comments]);
  const { search, when, who, project } = filter;
  const isFiltered = search.trim() !== "" || when !== "all" || who !== "all" || project !== "";
  const isKnown = isViewerKnown(viewer);
  return (
    <div className="flex flex-wrap items-center gap-x-5 gap-y-2">
      <Choices label="When">
        {whenChoices.map(({ key, label }) => (
          <Choice
            key={key}
            label={label}
            count={comments && countByWhen(comments, key, now)}
            isChosen={when === key}
            onChoose={() => onFilter({ ...filter, when: key })}
          />
        ))}
      </Choices>
      <Choices label="Who">
        {whoChoices.map(({ key, label, title }) => (
          <Choice
            key={key}
            label={label}
            title={title}
            obstacle={key !== "all" && !isKnown ? UNKNOWN_VIEWER : null}
            count={comments && countByWho(comments, key, viewer)}
            isChosen={who === key}
            onChoose={() => onFilter({ ...filter, who: key })}
          />
        ))}
      </Choices>
      <Choices label="Project">
        <div className="w-48">
          <Select
            aria-label="Project"
            value={project}
            className="h-7! text-label!"
            onChange={(event) => onFilter({ ...filter, project: event.target.value })}
          >
            <option value="">All projects</option>
            {projects.map(({ slug, name }) => (
              <option key={slug} value={slug}>
                {name}
              </option>
            ))}
          </Select>
        </div>
      </Choices>
      {isFiltered && (
        <Button
          type="button"
          variant="ghost"
          size="sm"
          className="ml-auto"
          onClick={() => onFilter(NO_FILTER)}
        >
          Clear filters
        </Button>
      )}
    </div>
  );
}

function Choices({ label, children }: { label: string; children: ReactNode }) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: browsers don't lay out a fieldset as a row.
    <div role="group" aria-label={label} className="flex flex-wrap items-center gap-1.5">
      <span className="mr-1 text-label text-muted">{label}</span>
      {children}
    </div>
  );
}

interface ChoiceProps {
  label: string;
  title?: string;
  obstacle?: string | null;
  count: number | undefined;
  isChosen: boolean;
  onChoose: () => void;
}

function Choice({ label, title, obstacle, count, isChosen, onChoose }: ChoiceProps) {
  return (
    <Button
      type="button"
      size="sm"
      variant={isChosen ? "primary" : "secondary"}
      title={title}
      aria-pressed={isChosen}
      obstacle={obstacle}
      onClick={onChoose}
    >
      {label} {count !== undefined && <CountBadge>{count}</CountBadge>}
    </Button>
  );
}
