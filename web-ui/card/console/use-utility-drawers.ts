import { type RefObject, useEffect, useLayoutEffect, useState } from "react";
import { storedValue } from "../../shell/sessions/stored-value.js";
import { type DrawerId, drawerIds, readOpenDrawers } from "./drawer-layout.js";

const openDrawers = storedValue("voxbury.console.utilities", readOpenDrawers);

/** Which drawers are there: the open ones, and those that are still on their way out. */
export function useUtilityDrawers(isHostOpen: boolean, openHost: () => void) {
  const open = openDrawers.use();
  const [closing, setClosing] = useState<readonly DrawerId[]>([]);
  /** Opened by the user just now, and not by the page as it was left. */
  const [asked, setAsked] = useState<DrawerId | null>(null);
  // What is not drawn never arrives at its end.
  useEffect(() => {
    if (!isHostOpen) setClosing([]);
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

/** The size of the element that this one is placed in. */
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
