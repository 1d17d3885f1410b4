import { slugify } from "../../../../common/slug.js";
import { availableAppModes, type PageFeature } from "../../app-modes.js";
import { type AwaitedProject, type Navigation, switchMode } from "./navigation.js";

interface Project {
  id: string;
  slug: string;
  name: string;
}

/** The lists that the server has sent so far. */
export interface ServerLists {
  projects: readonly Project[] | undefined;
  features: readonly PageFeature[] | undefined;
}

/**
 * Returns the id of a project that a link or caller identifies by id, slug or name. Returns `given` if there is no such
 * project.
 */
function projectIdOf(projects: readonly Project[] | undefined, given: string): string {
  const found =
    projects?.find(({ id }) => id === given) ??
    projects?.find(({ slug, name }) => slug === given || slugify(name) === given);
  return found?.id ?? given;
}

/**
 * Decides whether to switch to a project that was just added. Returns "wait" until it is in the list, and "drop" if the
 * user has gone to another project.
 */
export function decideProjectSwitch(
  awaited: AwaitedProject,
  activeProject: string | null,
  projects: readonly Pick<Project, "id">[],
): "select" | "wait" | "drop" {
  if (activeProject !== awaited.from) return "drop";
  return projects.some(({ id }) => id === awaited.id) ? "select" : "wait";
}

/**
 * Applies the lists that the server has sent, and carries out the requests that waited for them. Returns the same
 * object if there is nothing to do.
 */
export function applyServerLists(
  at: Navigation,
  { projects, features }: ServerLists,
  now = Date.now(),
): Navigation {
  let next = withAllowedMode(at, features);
  if (!projects) return next;
  next = withProjectIds(next, projects);
  next = withRequestedCard(next, projects, now);
  return withAwaitedProject(next, projects);
}

/**
 * If the screen with which the page opened is switched off, switches to the first available one. A screen that is
 * switched off later stays open until the user leaves it, so that they don't lose what they typed.
 */
function withAllowedMode(at: Navigation, features: ServerLists["features"]): Navigation {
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
