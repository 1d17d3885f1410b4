import { useCallback, useEffect, useRef } from "react";

/** Returns a function that checks whether the component is still on the page when a late answer arrives. */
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
