import { useEffect, useRef, useState } from "react";
import { hasUnsavedFiles } from "../../unsaved-files.js";
import { addressOf } from "./address.js";
import { applyServerLists, type ServerLists } from "./apply-server-lists.js";
import type { Navigation } from "./navigation.js";
import { createNavigator, type Navigator } from "./navigator.js";
import { initialNavigation, storeNavigation } from "./stored-navigation.js";

/**
 * Returns where the user is, and the functions to navigate. The navigator stays the same object for the life of the
 * page.
 */
export function useNavigation(known: ServerLists): [Navigation, Navigator] {
  const [stored, setStored] = useState(initialNavigation);
  const [go] = useState(() => createNavigator(setStored));
  // Applied while rendering, so that no wrong screen shows for a moment. If the user already has unsaved changes when
  // the features are loaded, their screen stays open even if it is switched off.
  const isHeld = !stored.isModeJudged && hasUnsavedFiles();
  const at = applyServerLists(stored, isHeld ? { ...known, features: undefined } : known);
  if (at !== stored) setStored(at);

  // Leave a project that was removed in another window, because it has no board to show. A project that was never in
  // the list stays open, because it may still be added.
  const listed = useRef<string | null>(null);
  const { project } = at;
  const { projects } = known;
  useEffect(() => {
    if (projects?.some(({ id }) => id === project)) listed.current = project;
    else if (projects && project !== null && project === listed.current) go.leaveProject(project);
  }, [project, projects, go]);

  const { mode, design, isTerminalOpen } = at;
  useEffect(() => storeNavigation({ mode, isTerminalOpen }), [mode, isTerminalOpen]);
  useEffect(() => {
    const { pathname, search, hash } = location;
    const address = addressOf({ mode, design }, location);
    if (address !== pathname + search + hash) history.replaceState(history.state, "", address);
  }, [mode, design]);
  return [at, go];
}
