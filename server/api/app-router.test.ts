/*
 * Feeds a real project's id to the project fields in the procedures' object inputs and expects the
 * slug back. Mismatches are collected rather than thrown, so a single failure names each field
 * that passes the id through.
 */
import { expect, it } from "vitest";
import { z } from "zod";
import { defaultConfig } from "../../common/records/default-config.js";
import { openSandbox } from "../../test/bench/index.js";
import { createServerContext } from "../boot/create-server-context.js";
import { appRouter } from "./app-router.js";

/** The procedures that use a project's id unchanged, instead of turning it into the project's slug. */
const UNCHANGED = ["session.spawnShell", "sites.upsert", "notify.composeForVersion", "usage.cardTime"];
const PROJECT_FIELDS = ["slug", "projectSlug", "sourceSlug", "destSlug"];

it("gives every procedure the slug of a project that the page names by its id", async () => {
  openSandbox({ apply: true });
  const { id } = await createServerContext(defaultConfig()).registry.add("", "Shop");
  const wrong: string[] = [];
  for (const [name, procedure] of Object.entries(appRouter._def.procedures)) {
    for (const input of Object(procedure)._def.inputs) {
      if (!(input instanceof z.ZodObject) || UNCHANGED.includes(name)) continue;
      for (const field of PROJECT_FIELDS.filter((each) => Object.hasOwn(input.shape, each))) {
        // The input schema itself does the conversion. It needs parseAsync, because zod's plain
        // parse throws when a schema works asynchronously.
        if ((await input.shape[field].parseAsync(id)) !== "shop") wrong.push(`${name}: ${field}`);
      }
    }
  }
  expect(wrong).toEqual([]);
});
