import type { BlueprintNode, CustomNodeType } from "../records/blueprint.js";

/** The user's own type that a node has; none for one whose type was deleted. */
export function customTypeOf(
  customTypes: readonly CustomNodeType[],
  { type, customTypeId }: Pick<BlueprintNode, "type" | "customTypeId">,
): CustomNodeType | undefined {
  if (type !== "custom" || !customTypeId) return undefined;
  return customTypes.find(({ id }) => id === customTypeId);
}
