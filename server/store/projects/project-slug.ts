import { z } from "zod";
import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { toProjectSlug } from "./project-metas.js";

/**
 * The project in a procedure's input. Pages send its id, and agents its slug. The procedure always gets the slug. An
 * unknown project stays as it was sent.
 */
export const projectSlug = z.string().transform((key) =>
  toProjectSlug(key).catch((error: unknown) => {
    // Throw an `RpcError`, otherwise the caller would be told that its input was wrong.
    throw new RpcError("INTERNAL_SERVER_ERROR", errorMessage(error));
  }),
);
