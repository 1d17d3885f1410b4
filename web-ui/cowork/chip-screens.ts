import type { ComponentType } from "react";

export interface ChipScreenProps {
  onBack: () => void;
  onClose: () => void;
  onStarted: (itemId: string) => void;
}

/** The dialogs of chips that have a screen of their own, by the names in `CHIP_SCREEN_VIEWS`. */
export const chipScreens: Partial<Record<string, ComponentType<ChipScreenProps>>> = {};
