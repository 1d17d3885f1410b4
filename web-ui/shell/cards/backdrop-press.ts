import { type RefObject, useEffect, useEffectEvent } from "react";
import { topmostModal } from "../../kit/layer.js";

/** For the few dialogs that a press beside them closes. Takes any element inside of the dialog. */
export function useBackdropPress(inside: RefObject<HTMLElement | null>, onPress: () => void): void {
  const press = useEffectEvent((event: PointerEvent) => {
    const dialog = inside.current?.closest('[role="dialog"]');
    if (dialog && dialog === topmostModal() && event.target === dialog.parentElement) onPress();
  });
  useEffect(() => {
    window.addEventListener("pointerdown", press, true);
    return () => window.removeEventListener("pointerdown", press, true);
  }, []);
}
