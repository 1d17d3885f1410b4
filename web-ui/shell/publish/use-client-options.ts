import { useMemo } from "react";
import { rpc } from "../../kit/rpc.js";
import { type ClientOption, clientOptions } from "./client-options.js";

/** The clients that are known; null while they are being asked for. */
export function useClientOptions(): ClientOption[] | null {
  const brands = rpc.brand.list.useQuery(undefined, { retry: false });
  const showcase = rpc.board.listShowcaseSlugs.useQuery(undefined, { retry: false });
  const options = useMemo(
    () => clientOptions(showcase.data ?? [], brands.data ?? []),
    [showcase.data, brands.data],
  );
  return brands.isPending || showcase.isPending ? null : options;
}
