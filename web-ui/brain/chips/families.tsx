import { CHIP_FAMILIES, type ChipFamily } from "../../../common/cowork/chip-package.js";
import { optionsOf } from "../../kit/select.js";

export const familyOptions = optionsOf(CHIP_FAMILIES.map(({ id, label }) => ({ value: id, label })));

/** Returns the family for a select's value. Defaults to marketing. */
export const familyOf = (value: string): ChipFamily =>
  CHIP_FAMILIES.find(({ id }) => id === value)?.id ?? "marketing";
