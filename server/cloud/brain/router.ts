import { z } from "zod";
import {
  brainLogEntryFilterSchema,
  brainLogEventFilterSchema,
  brainLogRemovalSchema,
} from "../../../common/records/brain-log.js";
import type { AgentsContext } from "../../agents/context.js";
import { createProcedureKit } from "../../lib/procedure-kit.js";
import { listEntries, pinEntry, requireMemoryClient } from "./brain-entries.js";
import { brainLogAccess, changeBrainLog, readBrainLog } from "./brain-log-procedures.js";
import { createClientBrain, listProjectBrains, setClientBrain } from "./project-brains.js";
import { readSuggestions } from "./scan-file.js";
import { type ScanOptions, SortingScans } from "./sorting-scan.js";

const { router, procedure } = createProcedureKit<AgentsContext>();

const name = z.string().min(1);
const time = z.number().int().min(0);
const onEntry = procedure.input(z.object({ id: name }));
const onProject = procedure.input(
  z.object({ project: z.string().regex(/^[a-z0-9-]{1,64}$/, "Invalid project slug") }),
);

/** Tests can pass their own agent and clock. */
export function createBrainRouter(options: ScanOptions = {}) {
  const scans = new SortingScans(options);
  return router({
    projects: procedure.query(({ ctx }) => listProjectBrains(ctx)),
    setClientBrain: procedure
      .input(z.object({ project: name, brain: name.nullable() }))
      .mutation(({ ctx, input }) => setClientBrain(ctx, input)),
    createClientBrain: procedure
      .input(z.object({ project: name, name: z.string().trim().min(1) }))
      .mutation(({ ctx, input }) => createClientBrain(ctx, input)),
    entries: procedure
      .input(
        z.object({
          project: name,
          source: z.enum(["project", "client", "both"]),
          query: z.string().optional(),
          pinned: z.boolean().optional(),
          type: z.string().optional(),
          since: z.number().optional(),
          offset: z.number().int().min(0).optional(),
        }),
      )
      .query(({ ctx, input }) => listEntries(ctx, input)),
    pin: onEntry.mutation(({ ctx, input }) => pinEntry(ctx, input, true)),
    unpin: onEntry.mutation(({ ctx, input }) => pinEntry(ctx, input, false)),
    scanStart: onProject.mutation(({ ctx, input }) => scans.start(ctx, input)),
    scanStatus: onProject.query(({ ctx, input }) => {
      requireMemoryClient(ctx);
      return scans.status(input);
    }),
    scanStop: onProject.mutation(({ ctx, input }) => {
      requireMemoryClient(ctx);
      scans.stop(input);
    }),
    scanSuggestions: onProject.query(({ ctx, input }) => {
      requireMemoryClient(ctx);
      return readSuggestions(input.project);
    }),
    scanMove: onProject
      .input(z.object({ ids: z.array(name) }))
      .mutation(({ ctx, input }) => scans.move(ctx, input)),
  });
}

export const brainRouter = createBrainRouter();

export const brainLogRouter = router({
  access: procedure.query(({ ctx }) => brainLogAccess(ctx)),
  entries: procedure
    .input(brainLogEntryFilterSchema)
    .query(({ ctx, input }) => readBrainLog(ctx, (log) => log.entries(input))),
  entry: onEntry.query(({ ctx, input }) => readBrainLog(ctx, (log) => log.entry(input.id))),
  events: procedure
    .input(brainLogEventFilterSchema)
    .query(({ ctx, input }) => readBrainLog(ctx, (log) => log.events(input))),
  allowedFacts: procedure
    .input(z.object({ since: time }))
    .query(({ ctx, input }) => readBrainLog(ctx, (log) => log.allowedFacts(input.since))),
  similar: onEntry.query(({ ctx, input }) => readBrainLog(ctx, (log) => log.similar(input.id))),
  sources: procedure.query(({ ctx }) => readBrainLog(ctx, (log) => log.sources())),
  remove: procedure
    .input(brainLogRemovalSchema)
    .mutation(({ ctx, input }) => changeBrainLog(ctx, (log) => log.remove(input))),
  allowEntry: onEntry.mutation(({ ctx, input }) => changeBrainLog(ctx, (log) => log.allowEntry(input.id))),
  allowEvent: onEntry.mutation(({ ctx, input }) => changeBrainLog(ctx, (log) => log.allowEvent(input.id))),
  erase: onEntry
    .input(z.object({ confirm: z.literal("erase") }))
    .mutation(({ ctx, input }) => changeBrainLog(ctx, (log) => log.erase(input.id, input.confirm))),
  unblockSource: procedure
    .input(z.object({ client: name.nullable(), key: name }))
    .mutation(({ ctx, input }) => changeBrainLog(ctx, (log) => log.unblockSource(input.client, input.key))),
});
