import { storedValue } from "../../shell/sessions/stored-value.js";

export const MIN_HEIGHT_PX = 120;
export const MAX_HEIGHT_PX = 900;
const USUAL_HEIGHT_PX = 360;

export const panelHeight = storedValue("vintrel:terminalPanelHeight", readHeight, String);

export function clampHeight(height: number): number {
  return Math.min(MAX_HEIGHT_PX, Math.max(MIN_HEIGHT_PX, Math.round(height)));
}

export function readHeight(text: string | null): number {
  const height = Number.parseInt(text ?? "", 10);
  return Number.isNaN(height) ? USUAL_HEIGHT_PX : clampHeight(height);
}
