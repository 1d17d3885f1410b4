import { isFeatureEnabled } from "../kit/feature-enabled.js";

/** One of the organization's own pages, with the id of its feature. */
export type OrgPageMode = `page:${string}`;
export type AppMode = "dev" | "coworker" | "focus" | "lab" | "studio" | "sites" | OrgPageMode;

/** Whether a screen's entry is in the navigation bar itself or in its "More" menu. */
export type NavPlacement = "row" | "more";

export interface AppModeRow {
  mode: AppMode;
  label: string;
  title: string;
  placement: NavPlacement;
}

/**
 * Plenara's own screens in display order. `feature` is the feature that switches a screen on. Null if the screen is
 * always available.
 */
export const appModeRows: readonly (AppModeRow & { feature: string | null })[] = [
  { mode: "dev", feature: "page-voxbury", label: "Voxbury", title: "The project board", placement: "row" },
  {
    mode: "coworker",
    feature: "page-cowork",
    label: "Cowork",
    title: "The Cowork workspace",
    placement: "row",
  },
  {
    mode: "focus",
    feature: "page-focus",
    label: "Focus",
    title: "The Focus session launcher",
    placement: "more",
  },
  {
    mode: "lab",
    feature: "page-lab",
    label: "Lab",
    title: "Blueprints: visual system designs Claude builds from",
    placement: "more",
  },
  {
    mode: "studio",
    feature: "page-studio",
    label: "Studio (Alpha)",
    title: "The Studio asset workspace, in alpha",
    placement: "more",
  },
  {
    mode: "sites",
    feature: null,
    label: "Sites",
    title: "Every site the organization has registered",
    placement: "more",
  },
];

/**
 * Features of the group "page" that belong to Plenara's own screens. All other features of this group are pages of the
 * organization.
 */
export const knownPageFeatures: ReadonlySet<string | null> = new Set([
  ...appModeRows.map(({ feature }) => feature),
  "page-sites",
]);

/** An entry of the team cloud's feature list. */
export interface PageFeature {
  id: string;
  groupId: string;
  enabled: boolean;
  label: string;
  description?: string | null;
}

/** Returns the modes that the features allow: Plenara's own screens, then the organization's pages. */
export function availableAppModes(features: readonly PageFeature[] | null | undefined): AppModeRow[] {
  const own = appModeRows
    .filter(({ feature }) => feature === null || isFeatureEnabled(features, feature))
    .map(({ feature: _, ...row }) => row);
  const pages = (features ?? [])
    .filter(({ id, groupId, enabled }) => groupId === "page" && enabled && !knownPageFeatures.has(id))
    .map(
      ({ id, label, description }): AppModeRow => ({
        mode: `page:${id}`,
        label,
        title: description || label,
        placement: "row",
      }),
    );
  return [...own, ...pages];
}

/** Returns the name of a screen that is switched off. Null if it is available, or while the features aren't known. */
export function switchedOffScreen(
  features: readonly PageFeature[] | null | undefined,
  mode: AppMode,
): string | null {
  if (!features || availableAppModes(features).some((row) => row.mode === mode)) return null;
  return appModeRows.find((row) => row.mode === mode)?.label ?? "This page";
}

/** Parses a stored mode. Defaults to the board. */
export function normalizeAppMode(value: string | null | undefined): AppMode {
  const row = appModeRows.find(({ mode }) => mode === value);
  if (row) return row.mode;
  const page = /^page:(.+)$/s.exec(value ?? "")?.[1];
  return page ? `page:${page}` : "dev";
}

export function pageIdOfMode(mode: OrgPageMode): string;
export function pageIdOfMode(mode: AppMode): string | null;
export function pageIdOfMode(mode: AppMode): string | null {
  return mode.startsWith("page:") ? mode.slice("page:".length) : null;
}

/** Returns the address of an organization's page. `note` signs the user in to that page. */
export function orgPageUrl(
  base: string,
  featureId: string,
  department: string | null | undefined,
  note: string,
  light = false,
): string {
  const query = new URLSearchParams();
  if (department) query.set("department", department);
  if (light) query.set("theme", "light");
  query.set("note", note);
  return `${base}/${encodeURIComponent(featureId)}?${query}`;
}
