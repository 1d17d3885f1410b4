import { useEffect, useEffectEvent, useRef } from "react";
import { switchedOffScreen } from "../shell/app-modes.js";
import { useCoworkItems } from "../shell/cowork/cowork-items.js";
import { useFeatures } from "../shell/use-features.js";
import { openCoworkItem } from "../shell/window-events.js";
import type { OpenCard } from "./use-open-card.js";

/** A card that carries out a chip is only its engine: the run is followed where it was asked for, if that is there. */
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
