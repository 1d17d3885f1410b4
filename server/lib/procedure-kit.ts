import { initTRPC, TRPCError } from "@trpc/server";
import { z } from "zod";
import { systemRefusal } from "./file-error.js";
import "./refused-input.js";
import { RpcError, type RpcErrorCode } from "./rpc-error.js";

type TrpcCode = TRPCError["code"];

/**
 * The builder of remote procedures over the part of the server context that a room needs. Routers of all rooms
 * nest in one root router; their contexts are not compared there, so `ServerContext` extends each of them.
 */
export function createProcedureKit<Context extends object>() {
  const t = initTRPC.context<Context>().create({
    errorFormatter({ shape, error }) {
      const { httpStatus, path } = shape.data;
      // What a stream refuses later has passed no procedure's end, where refusals get their code.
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

/** A refused input is told with the first problem's own sentence instead of the schema library's list. */
function sentenceOf(error: TRPCError): string {
  if (error.cause instanceof z.ZodError) return error.cause.issues[0]?.message ?? "Invalid input";
  return systemRefusal(error.cause) ?? error.message;
}

/** Only causes of our own making travel. */
function causeOf(error: TRPCError) {
  return error.cause instanceof RpcError ? error.cause.cause : undefined;
}
