import { useEffect } from "react";
import { counted } from "../../kit/counted.js";
import { byItself, type RpcOutputs, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { pageCache } from "../../shell/page-cache.js";

type Conversion = RpcOutputs["blueprint"]["convertLegacy"];

/** Describes what was converted. Null if nothing was. */
export function blueprintConversionSummary({ converted, skipped }: Conversion): string | null {
  if (converted.length === 0) return null;
  const imported = converted.filter((blueprint) => blueprint.imported);
  const moved = converted.filter((blueprint) => !blueprint.imported);
  const namesOf = (blueprints: typeof converted) => blueprints.map(({ name }) => name).join(", ");
  const sentences = [
    imported.length > 0 &&
      `Imported ${counted(imported.length, "blueprint")} from the old format: ${namesOf(imported)}`,
    moved.length > 0 &&
      `Moved ${counted(moved.length, "blueprint")} into .voxbury/blueprints: ${namesOf(moved)}`,
    skipped.length > 0 && `Left ${counted(skipped.length, "file")} in place — see the project root`,
  ];
  return sentences.filter(Boolean).join(". ");
}

/** Converts a folder's blueprints from the older layout, once for each folder that the session uses. */
export function useLegacyBlueprintConversion(folder: string): void {
  const dir = folder.trim();
  useEffect(() => {
    if (!dir) return;
    const report = async (conversion: Conversion) => {
      const summary = blueprintConversionSummary(conversion);
      if (!summary) return;
      await pageCache.blueprint.listAll.invalidate();
      showToast(summary, "success");
    };
    // The user didn't ask for this, so errors aren't shown.
    server.blueprint.convertLegacy.mutate({ dir }, byItself).then(report, () => {});
  }, [dir]);
}
