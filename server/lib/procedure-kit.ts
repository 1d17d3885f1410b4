import { initTRPC, TRPCError } from "@trpc/server";
import { z } from "zod";
import { systemRefusal } from "./file-error.js";
import "./refused-input.js";
import { RpcError, type RpcErrorCode } from "./rpc-error.js";

type TrpcCode = TRPCError["code"];

/**
 * Creates a builder for remote procedures that need only a part of the server's context. The routers are nested in one
 * root router, where the compiler doesn't compare their contexts. So `ServerContext` must extend each of these
 * contexts.
 */
export function createProcedureKit<Context extends object>() {
  const t = initTRPC.context<Context>().create({
    errorFormatter({ shape, error }) {
      const { httpStatus, path } = shape.data;
      // Set the error's code here as well, because an error that a stream throws later doesn't pass through the
      // middleware below.
      const code = error.cause instanceof RpcError ? error.cause.code : shape.data.code;
      return {
        ...shape,
        message: sentenceOf(error),
        data: { code, httpStatus, path, cause: causeOf(error) },
      };
    },
  });
  const procedure = t.procedure.use(async ({ next }) => {
    const result = await next();
    if (!result.ok && result.error.cause instanceof RpcError) throw withCodeOf(result.error.cause);
    return result;
  });
  return { router: t.router, procedure, createCaller: t.createCallerFactory };
}

function withCodeOf(error: RpcError): TRPCError {
  const code: Record<RpcErrorCode, TrpcCode> = {
    BAD_REQUEST: "BAD_REQUEST",
    UNAUTHORIZED: "UNAUTHORIZED",
    FORBIDDEN: "FORBIDDEN",
    NOT_FOUND: "NOT_FOUND",
    CONFLICT: "CONFLICT",
    PRECONDITION_FAILED: "PRECONDITION_FAILED",
    PAYLOAD_TOO_LARGE: "PAYLOAD_TOO_LARGE",
    TIMEOUT: "TIMEOUT",
    BAD_GATEWAY: "BAD_GATEWAY",
    INTERNAL_SERVER_ERROR: "INTERNAL_SERVER_ERROR",
  };
  return new TRPCError({ code: code[error.code], message: error.message, cause: error });
}

/**
 * Returns the message for the user. For invalid input, that is the message of the first problem, because the schema
 * library's own message is a list.
 */
function sentenceOf(error: TRPCError): string {
  if (error.cause instanceof z.ZodError) return error.cause.issues[0]?.message ?? "Invalid input";
  return systemRefusal(error.cause) ?? error.message;
}

/** Returns the cause that the page gets. Only an `RpcError` has one that is meant for the page. */
function causeOf(error: TRPCError) {
  return error.cause instanceof RpcError ? error.cause.cause : undefined;
}
