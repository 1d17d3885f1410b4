import type { NavBarCustomizerProps } from "../frame.js";

export function NavBarCustomizer(_: NavBarCustomizerProps) {
  return null;
}
