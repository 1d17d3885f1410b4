import { useEffect } from "react";
import { counted } from "../../kit/counted.js";
import { byItself, type RpcOutputs, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { pageCache } from "../../shell/page-cache.js";

type Conversion = RpcOutputs["blueprint"]["convertLegacy"];

/** Null when there is nothing to tell. */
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

/** Brings a folder's blueprints of the older layout along, once for each folder that the session turns to. */
export function useLegacyBlueprintConversion(folder: string): void {
  const dir = folder.trim();
  useEffect(() => {
    if (!dir) return;
    const tell = async (conversion: Conversion) => {
      const summary = blueprintConversionSummary(conversion);
      if (!summary) return;
      await pageCache.blueprint.listAll.invalidate();
      showToast(summary, "success");
    };
    // Nobody asked for it, so nobody hears of a failure.
    server.blueprint.convertLegacy.mutate({ dir }, byItself).then(tell, () => {});
  }, [dir]);
}
