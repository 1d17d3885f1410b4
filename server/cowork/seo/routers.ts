/*
 * Declares the procedures that the client calls for redirects and page performance, and checks
 * their input before any work starts. Work on the rules and the stored files is answered directly,
 * while destination checks, map builds and page classifications start a tracked run. The client
 * then asks for the state of such a run with a second procedure that takes its `jobId`. Procedures
 * built on `onProject` call `requireProject` before their own code, and each creates a store for
 * the slug it was given.
 */
import { z } from "zod";
import { MAX_DEAD_URLS } from "../../../common/cowork/redirects.js";
import { createProcedureKit } from "../../lib/procedure-kit.js";
import { RpcError } from "../../lib/rpc-error.js";
import { projectSlug } from "../../store/projects/project-slug.js";
import { requireProject } from "../../store/projects/require-project.js";
import type { CoworkContext } from "../context.js";
import { runStatus } from "../items/tracked-run.js";
import { archivedCopy } from "./archived-copy.js";
import { exportCorrected, runAudit, storedMap } from "./map-procedures.js";
import { makeDecision } from "./redirects/decisions.js";
import { inMapThread } from "./redirects/in-map-thread.js";
import { typedDestination } from "./redirects/normalise-url.js";
import { RedirectDecisionStore, RedirectMapStore } from "./redirects/stores.js";
import * as runs from "./runs.js";
import { runGscParse } from "./scripts/scripts.js";

const { router, procedure } = createProcedureKit<CoworkContext>();

const text = z.string();
/**
 * Needs at least one character, but doesn't trim, so a single space passes.
 */
const name = z.string().min(1);
/**
 * The base for procedures on a project's stored files. An `.input()` added later extends this one,
 * so handlers get the slug along with their own fields.
 */
const onProject = procedure
  .input(z.object({ slug: name.pipe(projectSlug) }))
  .use(async ({ ctx, input, next }) => {
    // Must be awaited before `next()`. If it throws, the handler doesn't run, and nothing is read
    // or written under that slug.
    await requireProject(ctx, input.slug);
    return next();
  });
/**
 * Allows an empty list. Procedures that can't work without a file add `.min(1)` themselves.
 */
const files = z.array(z.object({ name: text, text }));
/**
 * The shared input of the procedures that work on an opened map. `redirectsCsv` must not be empty,
 * even if `files` is given.
 */
const map = z.object({ redirectsCsv: name, files: files.optional(), siteUrl: text.optional() });
const job = z.object({ jobId: name });

/** Procedures for repairing a site's redirects, and for checking how its pages perform. */
export const seoRouter = router({
  analyse: procedure
    .input(z.object({ files: files.min(1), siteUrl: text.default(""), catchAlls: z.array(text).default([]) }))
    .mutation(({ input }) => inMapThread("analyseMap", input)),
  archived: procedure
    .input(z.object({ url: z.url(), timestamp: text.default("2018") }))
    .query(({ input }) => archivedCopy(input.url, input.timestamp)),
  runAudit: procedure.input(map).mutation(({ input }) => runAudit(input)),
  startDestinationCheck: procedure
    .input(map.extend({ label: text.optional() }))
    .mutation(({ ctx, input }) => runs.startDestinationCheck(ctx, input)),
  destinationCheck: procedure.input(job).query(({ input }) => runs.destinationCheck(input.jobId)),
  exportCorrected: procedure
    .input(map.extend({ slug: projectSlug }))
    .mutation(({ ctx, input }) => exportCorrected(ctx, input)),
  buildMap: procedure
    .input(
      map.extend({
        deadUrls: z.array(name).min(1).max(MAX_DEAD_URLS),
        site: name,
        useArchive: z.boolean().default(false),
        archiveSections: text.default("p,c,b,s"),
      }),
    )
    .mutation(({ ctx, input }) => runs.buildMap(ctx, input)),
  mapBuild: procedure.input(job).query(({ input }) => runStatus(input.jobId, runs.LOST_RUN)),
  readPerformance: procedure
    .input(z.object({ xlsxBase64: name, brandTerms: text.default("") }))
    .mutation(async ({ input }) => {
      // Node skips characters that aren't base64 instead of throwing, so a damaged upload can only
      // be noticed by the script. Its `error` is taken out here, so that the report sent to the
      // client doesn't contain the field.
      const { error, ...report } = await runGscParse(
        Buffer.from(input.xlsxBase64, "base64"),
        input.brandTerms,
      );
      if (error !== undefined) throw new RpcError("BAD_REQUEST", error);
      return report;
    }),
  classifyPages: procedure
    .input(z.object({ urls: z.array(name).min(1).max(300) }))
    .mutation(({ ctx, input }) => runs.classifyPages(ctx, input.urls)),
  pageClassification: procedure.input(job).query(({ input }) => runStatus(input.jobId, runs.LOST_RUN)),

  storedMap: onProject.query(({ input }) => storedMap(input.slug)),
  saveMap: onProject
    .input(z.object({ files: files.min(1), siteUrl: text.default("") }))
    .mutation(async ({ input }) => ({
      saved: await new RedirectMapStore(input.slug).save(input.files, input.siteUrl),
    })),
  forgetMap: onProject.mutation(async ({ input }) => {
    // Also succeeds if no map was stored, because it writes an empty one either way.
    await new RedirectMapStore(input.slug).forget();
    return { forgotten: true } as const;
  }),
  listDecisions: onProject.query(({ input }) => new RedirectDecisionStore(input.slug).list()),
  decide: onProject
    .input(
      z.object({
        findingId: name,
        source: name,
        destination: text.default(""),
        action: z.enum(["redirect", "gone", "delete"]).default("redirect"),
        custom: z.boolean().default(false),
      }),
    )
    .mutation(async ({ input }) => {
      const { findingId, source, action, custom } = input;
      const typed = input.destination.trim();
      // Only an address that the user typed is checked and may become null. Other destinations are
      // just trimmed, so " /help " becomes "/help".
      const destination = custom ? typedDestination(typed) : typed;
      // Only a redirect needs a destination. The actions "gone" and "delete" may leave it empty,
      // which is also the default.
      if (action === "redirect" && destination === "")
        throw new RpcError("BAD_REQUEST", "A redirect needs somewhere to point.");
      // Null can only come from `typedDestination`, so this concerns custom destinations, whatever
      // the action is. It also ensures that `makeDecision` gets a string.
      if (destination === null)
        throw new RpcError(
          "BAD_REQUEST",
          "That is not the address of a page. Write it as /help or https://shop.example/help.",
        );
      const now = new Date().toISOString();
      // Answers with the whole list after the change, as `undecide` does, so the client needs no
      // second request to show it.
      return new RedirectDecisionStore(input.slug).set(
        makeDecision(findingId, source, destination, now, action, custom),
      );
    }),
  undecide: onProject
    .input(z.object({ findingId: name }))
    .mutation(({ input }) => new RedirectDecisionStore(input.slug).clear(input.findingId)),
});
