import type { BlueprintNode, CustomNodeType } from "../records/blueprint.js";

/** The user's own type of a node. Undefined if it has none, or if the type was deleted. */
export function customTypeOf(
  customTypes: readonly CustomNodeType[],
  { type, customTypeId }: Pick<BlueprintNode, "type" | "customTypeId">,
): CustomNodeType | undefined {
  if (type !== "custom" || !customTypeId) return undefined;
  return customTypes.find(({ id }) => id === customTypeId);
}
