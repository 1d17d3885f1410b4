import { type BlueprintNodeType, isNodeType } from "../../../common/lab/node-types.js";

/** What the palette offers: a built-in type, or one of the user's own, which has the type "custom". */
export interface OfferedType {
  type: BlueprintNodeType;
  customTypeId?: string;
}

const TYPE = "application/focus-blueprint-node-type";
const CUSTOM_TYPE_ID = "application/focus-blueprint-custom-id";

export function writeOfferedType(data: DataTransfer, { type, customTypeId }: OfferedType): void {
  data.setData(TYPE, type);
  if (customTypeId) data.setData(CUSTOM_TYPE_ID, customTypeId);
  data.effectAllowed = "move";
}

/** Returns the type that was dropped. Null if something else was dropped. */
export function readOfferedType(data: DataTransfer): OfferedType | null {
  const type = data.getData(TYPE);
  if (!isNodeType(type)) return null;
  const customTypeId = data.getData(CUSTOM_TYPE_ID);
  return { type, ...(customTypeId && { customTypeId }) };
}
