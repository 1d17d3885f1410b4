import { partsOf } from "../../../../common/parts-of.js";

/**
 * Docker labels by which we find everything that belongs to a card's emulator, because we store nothing about it
 * ourselves.
 */
export const CARD_LABEL = "voxbury.aws.card";
export const ROLE_LABEL = "voxbury.aws.role";
export const OWNER_LABEL = "voxbury.aws.owner";

/** Returns the name of a card's container and of its network. */
export function emulatorName(cardId: string): string {
  return `pn-aws-${cardId}`;
}

export const EMULATOR_LOG = "aws-emulator";

export function linesOf(output: string): string[] {
  return partsOf(output, "\n");
}
