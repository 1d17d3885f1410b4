import { useEffect, useEffectEvent } from "react";
import { topmostModal } from "../../../kit/layer.js";
import { showToast } from "../../../kit/toast-store.js";
import { type AppMode, type PageFeature, switchedOffScreen } from "../../app-modes.js";
import { isSettingsShortcut } from "../../shortcuts.js";
import { onWindowEvent, openStudioDesign, studioDesignFromHash } from "../../window-events.js";
import type { Navigator } from "./navigator.js";

/** Opens another screen if a window event or a link to a design asks for it. */
export function useWindowEvents(go: Navigator, features: readonly PageFeature[] | undefined): void {
  // If the screen is switched off, the user stays where they are, and a notice says why.
  const enter = useEffectEvent((mode: AppMode, open: () => void) => {
    const missing = switchedOffScreen(features, mode);
    if (missing === null) open();
    else showToast(`${missing} is switched off. See Settings → You → Features.`, "info");
  });
  useEffect(() => {
    const openLinkedDesign = () => {
      const design = studioDesignFromHash(location.hash);
      if (design !== null) openStudioDesign(design);
    };
    window.addEventListener("hashchange", openLinkedDesign);
    const stops = [
      () => window.removeEventListener("hashchange", openLinkedDesign),
      onWindowEvent("voxbury:open-board-card", (card) =>
        enter("dev", () => go.requestCard({ search: true, ...card })),
      ),
      onWindowEvent("voxbury:open-project", ({ projectId }) => enter("dev", () => go.openProject(projectId))),
      onWindowEvent("voxbury:open-new-card", ({ slug, initialValues }) =>
        enter("dev", () => go.requestNewCard(slug, initialValues)),
      ),
      onWindowEvent("voxbury:open-focus", () => enter("focus", () => go.switchMode("focus"))),
      onWindowEvent("voxbury:open-studio-design", ({ designId }) =>
        enter("studio", () => go.openDesign(designId)),
      ),
      onWindowEvent("voxbury:open-cowork-item", ({ itemId }) =>
        enter("coworker", () => go.openCoworkItem(itemId)),
      ),
      onWindowEvent("voxbury:open-site-update", ({ siteId }) =>
        enter("coworker", () => go.openSiteUpdate(siteId)),
      ),
      onWindowEvent("voxbury:leave-project", ({ projectId }) => go.leaveProject(projectId)),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [go]);
}

/**
 * Handles the page's own keyboard shortcuts. Escape isn't one of them, because the open card, dialog or menu handles
 * it.
 */
export function usePageKeys(go: Navigator, isDev: boolean): void {
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const step = pageKey(event, isDev);
      // Do nothing if a dialog is open, or if the terminal or the editor has already used the key for something else.
      if (!step || event.defaultPrevented || topmostModal()) return;
      event.preventDefault();
      if (step === "git") go.toggleGit();
      else if (step === "terminal") go.toggleTerminal();
      else go.openSettings();
    };
    window.addEventListener("keydown", onKeyDown);
    return () => window.removeEventListener("keydown", onKeyDown);
  }, [go, isDev]);
}

function pageKey(event: KeyboardEvent, isDev: boolean): "git" | "terminal" | "settings" | null {
  // Ignore keys with Alt, because on Windows, Ctrl+Alt is AltGr, which types a character.
  if (!(event.ctrlKey || event.metaKey) || event.altKey) return null;
  if (isDev && isSettingsShortcut(event)) return "settings";
  if (event.shiftKey) return null;
  // With caps lock, the key is a capital letter.
  const key = event.key.toLowerCase();
  if (key === "g") return "git";
  return key === "j" ? "terminal" : null;
}
