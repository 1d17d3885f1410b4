import type { AgentsContext } from "../agents/context.js";

/** Everything that procedures, routes and jobs reach the system through. One object for the whole process. */
export interface ServerContext extends AgentsContext {}
