import { createProcedureKit } from "../lib/procedure-kit.js";
import type { ServerContext } from "./context.js";

export const { router, procedure, createCaller } = createProcedureKit<ServerContext>();
