export const drawerIds = ["notes", "clip"] as const;
export type DrawerId = (typeof drawerIds)[number];

const GAP_PX = 16;
const MAX_WIDTH_PX = 440;
const HEIGHT_SHARE = 0.7;

interface HostSize {
  width: number;
  height: number;
}

export interface DrawerLayout {
  width: number;
  height: number;
  /** Each drawer's distance from the host's left edge. */
  lefts: number[];
}

/**
 * Returns the size and positions of the drawers, so that they are centered next to each other, `top` pixels below the
 * host's upper edge.
 */
export function layoutUtilityDrawers(host: HostSize, count: number, top = 0): DrawerLayout {
  const gaps = GAP_PX * (count - 1);
  const room = Math.floor((host.width - 2 * GAP_PX - gaps) / count);
  const width = Math.max(0, Math.min(MAX_WIDTH_PX, room));
  const left = Math.round((host.width - (width * count + gaps)) / 2);
  return {
    width,
    height: Math.min(Math.round(HEIGHT_SHARE * host.height), host.height - top),
    lefts: Array.from({ length: count }, (_, index) => left + index * (width + GAP_PX)),
  };
}

/** Returns which drawers were open. Ignores invalid text, because users can edit what is stored. */
export function readOpenDrawers(text: string | null): readonly DrawerId[] {
  try {
    const stored: unknown = JSON.parse(text ?? "[]");
    return Array.isArray(stored) ? drawerIds.filter((id) => stored.includes(id)) : [];
  } catch {
    return [];
  }
}
