import { useQuery } from "@tanstack/react-query";
import { useReadFailure } from "../../kit/read-failure.js";
import { useKeptState } from "../../shell/kept-state.js";
import { openBlueprint } from "../model/open-blueprint.js";
import { useLibrary } from "./use-library.js";

const READ_AGAIN_MS = 1_000;

/** Reads a blueprint, and keeps it up to date with what agents and other windows change. */
export function useBlueprint(id: string) {
  const lab = openBlueprint(id);
  const record = useKeptState(lab, (state) => state.record);
  const { rows } = useLibrary();
  const row = rows?.find((other) => other.id === id);
  const isBehind = !record || (row !== undefined && row.updatedAt > record.updatedAt);
  const query = useQuery({
    queryKey: ["lab", id],
    queryFn: () => lab.read(),
    // Forget the result when the user leaves the page, because the next visit has to read the blueprint again.
    gcTime: 0,
    refetchInterval: isBehind && READ_AGAIN_MS,
  });
  const failure = useReadFailure(query);
  return {
    lab,
    /**
     * Undefined until the blueprint was read, so that the user doesn't start on an outdated board. If the server
     * doesn't answer, it is the last known record, with all unsaved edits.
     */
    blueprint: query.isFetched ? record : undefined,
    failure: record ? null : failure,
  };
}
