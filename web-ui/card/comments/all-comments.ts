import type { RpcOutputs } from "../../kit/rpc.js";

export type ProjectComment = RpcOutputs["board"]["allComments"][number];

const DAY_MS = 86_400_000;

/** The maximum age of the comments that each filter shows. */
const SPANS_MS = { all: Number.POSITIVE_INFINITY, today: DAY_MS, week: 7 * DAY_MS };
export type When = keyof typeof SPANS_MS;
export type Who = "all" | "mine" | "fromMe";

export interface CommentFilter {
  search: string;
  when: When;
  who: Who;
  /** The slug of the only project whose comments are shown. Empty for all projects. */
  project: string;
}

/** The user who reads the comments. While they are unknown, `name` is empty and `sub` is null. */
export interface Viewer {
  name: string;
  sub: string | null;
}

export function isViewerKnown({ name, sub }: Viewer): boolean {
  return name !== "" || sub !== null;
}

/**
 * Whether a comment's author or a card's assignee is the viewer. Compares their ids at the identity service or, if one
 * of the two has none, their names.
 */
function isViewer({ name, sub }: Viewer, theirSub: string | null, theirName: string | null): boolean {
  if (sub && theirSub) return sub === theirSub;
  return name !== "" && (theirName ?? "").toLowerCase().includes(name.toLowerCase());
}

const whoseRules: Record<Who, (comment: ProjectComment, viewer: Viewer) => boolean> = {
  all: () => true,
  fromMe: (comment, viewer) => isViewer(viewer, comment.author_sub, comment.author_name),
  mine: (comment, viewer) =>
    whoseRules.fromMe(comment, viewer) || isViewer(viewer, comment.card_assignee_sub, comment.card_assignee),
};

const isWithin = (comment: ProjectComment, when: When, now: number) =>
  when === "all" || Date.parse(comment.created_at) >= now - SPANS_MS[when];

export function filterComments(
  comments: readonly ProjectComment[],
  { search, when, who, project }: CommentFilter,
  viewer: Viewer,
  now: number,
): ProjectComment[] {
  const words = search.trim().toLowerCase();
  return comments.filter(
    (comment) =>
      isWithin(comment, when, now) &&
      whoseRules[who](comment, viewer) &&
      (project === "" || comment.project_slug === project) &&
      (words === "" || searchedTexts(comment).some((text) => text.toLowerCase().includes(words))),
  );
}

function searchedTexts(comment: ProjectComment): string[] {
  const { body, card_title, project_name, project_slug, author_name } = comment;
  return [body, card_title ?? "", project_name || project_slug, author_name ?? ""];
}

/** Counts all comments of a period, regardless of the other filters. */
export function countByWhen(comments: readonly ProjectComment[], when: When, now: number): number {
  return comments.filter((comment) => isWithin(comment, when, now)).length;
}

export function countByWho(comments: readonly ProjectComment[], who: Who, viewer: Viewer): number {
  return comments.filter((comment) => whoseRules[who](comment, viewer)).length;
}

export interface CardComments {
  id: string;
  title: string;
  columnId: string | null;
  comments: ProjectComment[];
}

export interface ProjectComments {
  slug: string;
  name: string;
  cards: CardComments[];
  latestAt: string;
}

/** Groups comments by project and card. The project and card with the latest comment come first. */
export function groupComments(comments: readonly ProjectComment[]): ProjectComments[] {
  const projects = new Map<string, ProjectComments>();
  for (const comment of comments) {
    const { project_slug: slug, project_name, card_id: id, card_title, card_column_id, created_at } = comment;
    const project = projects.get(slug) ?? { slug, name: project_name || slug, cards: [], latestAt: "" };
    projects.set(slug, project);
    if (created_at > project.latestAt) project.latestAt = created_at;
    const known = project.cards.find((card) => card.id === id);
    if (known) known.comments.push(comment);
    else {
      const title = card_title || `Card ${id}`;
      project.cards.push({ id, title, columnId: card_column_id || null, comments: [comment] });
    }
  }
  const groups = [...projects.values()].sort((a, b) => newestFirst(a.latestAt, b.latestAt));
  for (const { cards } of groups) cards.sort((a, b) => newestFirst(firstAt(a), firstAt(b)));
  return groups;
}

const newestFirst = (a: string, b: string) => (a < b ? 1 : a > b ? -1 : 0);
const firstAt = ({ comments }: CardComments) => comments[0]?.created_at ?? "";

/** Returns the projects that have comments, sorted by name. */
export function commentedProjects(comments: readonly ProjectComment[]): { slug: string; name: string }[] {
  const names = new Map<string, string>();
  for (const { project_slug, project_name } of comments) {
    if (!names.get(project_slug)) names.set(project_slug, project_name);
  }
  return [...names]
    .map(([slug, name]) => ({ slug, name: name || slug }))
    .sort((a, b) => a.name.localeCompare(b.name));
}
