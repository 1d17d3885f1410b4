import { CardPickerDialog } from "../../shell/cards/card-picker-dialog.js";
import type { CardSectionProps } from "../card-props.js";
import { downstreamCandidates } from "./dependency-rows.js";

export interface DownstreamCardPickerProps extends CardSectionProps {
  /** Cards that already wait for this one. */
  existingIds: readonly string[];
  onCancel: () => void;
  onConfirm: (cardId: string) => void;
}

/** Lets the user choose a card that should wait for this one. */
export function DownstreamCardPicker(props: DownstreamCardPickerProps) {
  const { slug, cardId, existingIds, onCancel, onConfirm } = props;
  return (
    <CardPickerDialog
      slug={slug}
      title="Pick a card that this one blocks"
      hint="As soon as this card is done, that one starts by itself."
      offer={(cards, search) => downstreamCandidates(cards, cardId, existingIds, search)}
      emptyText="No other cards available."
      closesBeside
      onPick={onConfirm}
      onCancel={onCancel}
    />
  );
}
