import { slugify } from "../../../../common/slug.js";
import { availableAppModes, type PageFeature } from "../../app-modes.js";
import { type AwaitedProject, type Navigation, switchMode } from "./navigation.js";

interface Project {
  id: string;
  slug: string;
  name: string;
}

/** What the server has told so far. */
export interface KnownPlaces {
  projects: readonly Project[] | undefined;
  features: readonly PageFeature[] | undefined;
}

/** Links and callers name a project as they know it; the frame holds its id. */
function projectIdOf(projects: readonly Project[] | undefined, given: string): string {
  const found =
    projects?.find(({ id }) => id === given) ??
    projects?.find(({ slug, name }) => slug === given || slugify(name) === given);
  return found?.id ?? given;
}

/** Whether to go to a project that was just added. */
export function decideProjectSwitch(
  awaited: AwaitedProject,
  activeProject: string | null,
  projects: readonly Pick<Project, "id">[],
): "select" | "wait" | "drop" {
  if (activeProject !== awaited.from) return "drop";
  return projects.some(({ id }) => id === awaited.id) ? "select" : "wait";
}

/**
 * Brings a place in line with what the server has told: whatever waited for an answer happens now. Gives the same
 * object when there is nothing to do.
 */
export function settle(at: Navigation, { projects, features }: KnownPlaces, now = Date.now()): Navigation {
  let next = withAllowedMode(at, features);
  if (!projects) return next;
  next = withProjectIds(next, projects);
  next = withRequestedCard(next, projects, now);
  return withAwaitedProject(next, projects);
}

/** Only at the page's start: a screen that is switched off later stays until its user leaves it, with what they typed. */
function withAllowedMode(at: Navigation, features: KnownPlaces["features"]): Navigation {
  if (!features || at.isModeJudged || at.area !== "tasks") return at;
  const modes = availableAppModes(features);
  const [first] = modes;
  const isAllowed = !first || modes.some(({ mode }) => mode === at.mode);
  return { ...(isAllowed ? at : switchMode(at, first.mode)), isModeJudged: true };
}

function withProjectIds(at: Navigation, projects: readonly Project[]): Navigation {
  const project = at.project && projectIdOf(projects, at.project);
  const slug = at.newCard && projectIdOf(projects, at.newCard.slug);
  const newCard = at.newCard && slug && slug !== at.newCard.slug ? { ...at.newCard, slug } : at.newCard;
  return project === at.project && newCard === at.newCard ? at : { ...at, project, newCard };
}

function withRequestedCard(at: Navigation, projects: readonly Project[], now: number): Navigation {
  if (!at.cardRequest) return at;
  const { slug, cardId, search } = at.cardRequest;
  const project = projectIdOf(projects, slug);
  if (!search) return { ...at, cardRequest: null, project, card: cardId };
  return { ...at, cardRequest: null, project, card: null, search: { slug: project, query: cardId, n: now } };
}

function withAwaitedProject(at: Navigation, projects: readonly Project[]): Navigation {
  if (!at.awaited) return at;
  const decision = decideProjectSwitch(at.awaited, at.project, projects);
  if (decision === "wait") return at;
  if (decision === "drop") return { ...at, awaited: null };
  const { id, scope } = at.awaited;
  return {
    ...at,
    awaited: null,
    project: id,
    card: null,
    activeTerminal: null,
    subView: scope ? "scope" : "board",
    scopeTab: scope ? null : at.scopeTab,
  };
}
