import { useCallback, useMemo, useRef, useState } from "react";
import { showToast } from "../../kit/toast-store.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { type CoworkItem, readCoworkItems } from "../../shell/cowork/cowork-items.js";
import {
  closeDialog,
  closePage,
  firstState,
  openItem,
  openResult,
  openWorkflow,
  type ScreenState,
} from "./screen-state.js";

/** Returns what the screen shows (`at`), and the functions that change it (`ways`). These functions never change. */
export function useScreen() {
  const [at, setAt] = useState(firstState);
  const isShown = useIsShown();
  /** Counts the user's steps, so that an item that is still loading doesn't open if the user has gone elsewhere. */
  const steps = useRef(0);
  const go = useCallback((step: (at: ScreenState) => ScreenState) => {
    steps.current++;
    setAt(step);
  }, []);
  const ways = useMemo(
    () => ({
      openItem: (item: CoworkItem) => go((now) => openItem(now, item)),
      openResult: (item: CoworkItem) => go((now) => openResult(now, item)),
      openWorkflow: (key: string, opened?: string) => go((now) => openWorkflow(now, key, opened)),
      closePage: () => go(closePage),
      closeDialog: () => go(closeDialog),
      showProjects: (isShown: boolean) => go((now) => ({ ...now, leftView: isShown ? "projects" : "main" })),
      setScope: (scope: string) => setAt((now) => ({ ...now, scope })),
      showProject: (scope: string) => go((now) => ({ ...now, scope, leftView: "main" })),
      openStarted: async (itemId: string) => {
        const step = ++steps.current;
        const items = await readCoworkItems().catch(() => []);
        if (!isShown() || step !== steps.current) return;
        const item = items.find(({ id }) => id === itemId);
        if (item) setAt((now) => openItem(now, item));
        else showToast("Session started, but it isn't in the list yet. Refresh Recent Work.", "error");
      },
    }),
    [go, isShown],
  );
  return { at, ways };
}
