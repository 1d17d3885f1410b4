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
  /** Where each drawer begins, from the host's left edge. */
  lefts: number[];
}

/** Drawers hang side by side in the middle, from `top` on. */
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

/** Reads what was open. Anybody can write there. */
export function readOpenDrawers(text: string | null): readonly DrawerId[] {
  try {
    const stored: unknown = JSON.parse(text ?? "[]");
    return Array.isArray(stored) ? drawerIds.filter((id) => stored.includes(id)) : [];
  } catch {
    return [];
  }
}
