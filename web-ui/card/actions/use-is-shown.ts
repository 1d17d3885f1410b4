import { useCallback, useEffect, useRef } from "react";

/**
 * Tells whether the component is still on the page: an answer that took minutes may move the screen only while its own
 * card shows there.
 */
export function useIsShown(): () => boolean {
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);
  return useCallback(() => isShown.current, []);
}
