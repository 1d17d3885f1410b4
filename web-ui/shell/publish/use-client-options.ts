import { useMemo } from "react";
import { useReadFailure } from "../../kit/read-failure.js";
import { rpc } from "../../kit/rpc.js";
import { refusalCode } from "../refusal.js";
import { type ClientOption, clientLabel, clientOptions } from "./client-options.js";
import { typedClientName } from "./typed-clients.js";

interface ClientOptions {
  /** The known clients. Null while they are loading. */
  options: ClientOption[] | null;
  /** Why some clients may be missing. Null if none are. */
  failure: string | null;
}

export function useClientOptions(): ClientOptions {
  const brands = rpc.brand.list.useQuery(undefined, { retry: false });
  const showcase = rpc.board.listShowcaseSlugs.useQuery(undefined, { retry: false });
  const options = useMemo(
    () => clientOptions(showcase.data ?? [], brands.data ?? []),
    [showcase.data, brands.data],
  );
  const brandsFailure = useReadFailure(brands);
  const showcaseFailure = useReadFailure(showcase);
  // Without a team cloud there are no brands, so none are missing.
  const hasNoBrands = brands.data !== undefined || refusalCode(brands.error) === "PRECONDITION_FAILED";
  return {
    options: brands.isPending || showcase.isPending ? null : options,
    failure: (hasNoBrands ? null : brandsFailure) ?? (showcase.data ? null : showcaseFailure),
  };
}

/** Returns the client's name that the picker shows. Empty if it shows the address. */
export function useClientName(slug: string): string {
  const { options } = useClientOptions();
  return options?.find((option) => option.client_slug === slug)?.name || typedClientName(slug);
}

/** Returns the names of the clients by their `client_slug`, the form that addresses contain. */
export function useClientNames(): ReadonlyMap<string, string> {
  const { options } = useClientOptions();
  return useMemo(
    () => new Map(options?.map((option): [string, string] => [option.client_slug, clientLabel(option)])),
    [options],
  );
}
