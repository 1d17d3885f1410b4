import { type RefObject, useEffect, useLayoutEffect, useState } from "react";
import { storedValue } from "../../shell/sessions/stored-value.js";
import { type DrawerId, drawerIds, readOpenDrawers } from "./drawer-layout.js";

const openDrawers = storedValue("voxbury.console.utilities", readOpenDrawers);

/**
 * Returns which drawers are shown, and the functions that open and close them. A drawer is also shown while its closing
 * animation is running.
 */
export function useUtilityDrawers(isHostOpen: boolean, openHost: () => void) {
  const open = openDrawers.use();
  const [closing, setClosing] = useState<readonly DrawerId[]>([]);
  /**
   * The drawer that the user has just opened, so that it can take the focus. Drawers that were already open when the
   * page loaded, or when the user opens the terminals again, must not take it.
   */
  const [asked, setAsked] = useState<DrawerId | null>(null);
  // Forget the closing drawers when the panel closes, because their animation then never ends, and `remove` isn't
  // called.
  useEffect(() => {
    if (isHostOpen) return;
    setClosing([]);
    setAsked(null);
  }, [isHostOpen]);

  const setOpen = (id: DrawerId, isOpen: boolean) => {
    openDrawers.set(drawerIds.filter((other) => (other === id ? isOpen : open.includes(other))));
    setClosing((all) => [...all.filter((other) => other !== id), ...(isOpen ? [] : [id])]);
    setAsked(isOpen ? id : null);
  };
  return {
    open,
    asked,
    shown: isHostOpen ? drawerIds.filter((id) => open.includes(id) || closing.includes(id)) : [],
    close: (id: DrawerId) => setOpen(id, false),
    remove: (id: DrawerId) => setClosing((all) => all.filter((other) => other !== id)),
    press(id: DrawerId) {
      if (!isHostOpen) openHost();
      setOpen(id, !isHostOpen || !open.includes(id));
    },
  };
}

/** Returns the size of the element in which `element` is positioned, and updates it. */
export function useHostSize(element: RefObject<HTMLElement | null>) {
  const [size, setSize] = useState({ width: 0, height: 0 });
  useLayoutEffect(() => {
    const host = element.current?.offsetParent;
    if (!(host instanceof HTMLElement)) return;
    const measure = () => setSize({ width: host.clientWidth, height: host.clientHeight });
    const observer = new ResizeObserver(measure);
    observer.observe(host);
    measure();
    return () => observer.disconnect();
  }, [element]);
  return size;
}
