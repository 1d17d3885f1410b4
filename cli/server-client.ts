import type { inferRouterInputs, inferRouterOutputs } from "@trpc/server";
import { AGENT_CARD } from "../server/agents/terminal/terminal-env.js";
import type { AppRouter } from "../server/api/app-router.js";
import { mutate, query, ServerRpcError } from "../server/lib/loopback-rpc.js";

type Inputs = inferRouterInputs<AppRouter>;
type Outputs = inferRouterOutputs<AppRouter>;

/** The name of a procedure, such as "session.start". */
type Procedure = {
  [Group in keyof Outputs]: `${Group}.${keyof Outputs[Group] & string}`;
}[keyof Outputs];

type Of<Types, Name> = Name extends `${infer Group}.${infer Own}`
  ? Group extends keyof Types
    ? Own extends keyof Types[Group]
      ? Types[Group][Own]
      : never
    : never
  : never;

export type ServerClient = ReturnType<typeof serverRpcClient>;

/** Calls procedures of this machine's server. If the server refuses, throws an error with the server's message. */
export function serverRpcClient(port: number) {
  const base = `http://127.0.0.1:${port}`;
  return {
    query: <Name extends Procedure>(name: Name, input: Of<Inputs, Name>) =>
      explainFailure(port, name, query<Of<Outputs, Name>>(base, name, input)),
    mutate: <Name extends Procedure>(name: Name, input: Of<Inputs, Name>) =>
      explainFailure(port, name, mutate<Of<Outputs, Name>>(base, name, input)),
  };
}

/**
 * Explains that the server can't be reached. An agent must not start it in its own terminal, because the server would
 * end with the agent's card.
 */
function describeUnreachable(port: number, reason: string): string {
  const serverName = `plenara at 127.0.0.1:${port}`;
  return process.env[AGENT_CARD]
    ? `Could not reach ${serverName} (${reason}). Ask the user to start it.`
    : `Could not reach ${serverName}. Start it and re-run. (${reason})`;
}

async function explainFailure<Output>(port: number, name: string, call: Promise<Output>): Promise<Output> {
  try {
    return await call;
  } catch (error) {
    if (!(error instanceof ServerRpcError)) throw error;
    const { message, status, body, cause } = error;
    if (message && status !== null) throw error;
    const answered =
      body === undefined
        ? `Server returned HTTP ${status} with a non-JSON body`
        : `${name} failed: HTTP ${status}`;
    const sentence = status === null ? describeUnreachable(port, message) : answered;
    throw new ServerRpcError(sentence, status, body, cause);
  }
}
