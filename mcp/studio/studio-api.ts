import type { inferRouterInputs, inferRouterOutputs } from "@trpc/server";
import { mutate, query, ServerRpcError } from "../../server/lib/loopback-rpc.js";
import type { studioRouter } from "../../server/sites/studio/router.js";

type Inputs = inferRouterInputs<typeof studioRouter>;
type Outputs = inferRouterOutputs<typeof studioRouter>;

export type StudioServerApi = ReturnType<typeof httpStudioApi>;

/** Calls the studio through the local server, because only that has the studio's address and token. */
export function httpStudioApi(url: string) {
  return {
    manifest: () => query<Outputs["manifest"]>(url, "studio.manifest"),
    generate: (input: Inputs["generate"]) => mutate<Outputs["generate"]>(url, "studio.generate", input),
    jobStatus: (jobId: string) => query<Outputs["jobStatus"]>(url, "studio.jobStatus", { jobId }),
  };
}

/** Whether an error says nothing about the job, because the server is restarting or the studio is busy. */
export function mayPass(error: unknown): boolean {
  return error instanceof ServerRpcError && (error.status === null || error.status >= 500);
}
