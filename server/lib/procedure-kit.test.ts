import { appendFile } from "node:fs/promises";
import { fetchRequestHandler } from "@trpc/server/adapters/fetch";
import { expect, it } from "vitest";
import { createProcedureKit } from "./procedure-kit.js";

it.runIf(process.platform === "linux")("says in words that the disk is full", async () => {
  const { router, procedure } = createProcedureKit();
  const save = procedure.mutation(() => appendFile("/dev/full", "text"));
  const response = await fetchRequestHandler({
    endpoint: "",
    req: new Request("http://localhost/save", {
      method: "POST",
      headers: { "content-type": "application/json" },
    }),
    router: router({ save }),
    createContext: () => ({}),
  });
  expect(await response.json()).toMatchObject({
    error: { message: "The disk is full. Make room, then try again." },
  });
});
