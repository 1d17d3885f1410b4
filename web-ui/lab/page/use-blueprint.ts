import { useQuery } from "@tanstack/react-query";
import { useReadFailure } from "../../kit/read-failure.js";
import { useKeptState } from "../../shell/kept-state.js";
import { openBlueprint } from "../model/open-blueprint.js";
import { useLibrary } from "./use-library.js";

const READ_AGAIN_MS = 1_000;

/** One blueprint, and whatever agents and other windows do to it meanwhile. */
export function useBlueprint(id: string) {
  const lab = openBlueprint(id);
  const record = useKeptState(lab, (state) => state.record);
  const { rows } = useLibrary();
  const row = rows?.find((other) => other.id === id);
  const isBehind = !record || (row !== undefined && row.updatedAt > record.updatedAt);
  const query = useQuery({
    queryKey: ["lab", id],
    queryFn: () => lab.read(),
    // What it was when the page was last open says nothing.
    gcTime: 0,
    refetchInterval: isBehind && READ_AGAIN_MS,
  });
  const failure = useReadFailure(query);
  return {
    lab,
    /**
     * Only once it was read: a board that is opened as it was an hour ago would refuse its first edit. Without an
     * answer it is the last known one, with all that waits to be saved.
     */
    blueprint: query.isFetched ? record : undefined,
    failure: record ? null : failure,
  };
}
