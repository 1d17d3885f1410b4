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
  // Runs while rendering, so that no wrong screen shows for a moment. A user who has started to write before the
  // features were loaded stays where they are.
  const isHeld = !stored.isModeJudged && hasUnsavedFiles();
  const at = applyServerLists(stored, isHeld ? { ...known, features: undefined } : known);
  if (at !== stored) setStored(at);

  // If the project was removed in another window, it has no board to show, so leave it. A project that was never in the
  // list may still be added.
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
