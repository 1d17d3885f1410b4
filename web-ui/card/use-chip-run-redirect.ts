import { useEffect, useEffectEvent, useRef } from "react";
import { switchedOffScreen } from "../shell/app-modes.js";
import { useCoworkItems } from "../shell/cowork/cowork-items.js";
import { useFeatures } from "../shell/use-features.js";
import { openCoworkItem } from "../shell/window-events.js";
import type { OpenCard } from "./use-open-card.js";

/**
 * If a card only runs a chip, opens the run in Cowork instead, where the user started it. Does nothing if Cowork is
 * switched off.
 */
export function useChipRunRedirect({ card, cardId }: OpenCard, onBack: () => void): void {
  const hasCowork = switchedOffScreen(useFeatures(), "coworker") === null;
  const chipId = hasCowork ? card?.chipId : undefined;
  const items = useCoworkItems({ isWanted: Boolean(chipId) }).data;
  const run = items?.find(
    ({ links, kind, input }) =>
      links?.boardCardId === cardId &&
      (kind === "chip-run" || kind === "chip-builder") &&
      input.chipId === chipId,
  );
  const itemId = chipId ? run?.id : undefined;
  const opened = useRef<string>(undefined);
  const redirect = useEffectEvent((id: string) => {
    onBack();
    openCoworkItem(id);
  });
  useEffect(() => {
    if (!itemId || itemId === opened.current) return;
    opened.current = itemId;
    redirect(itemId);
  }, [itemId]);
}
