import { z } from "zod";
import { FOCUS_SESSION_ID_PATTERN } from "../../common/records/focus-session.js";
import { createProcedureKit } from "../lib/procedure-kit.js";
import type { FocusContext } from "./context.js";

export const { router, procedure } = createProcedureKit<FocusContext>();

export const sessionId = z.string().regex(FOCUS_SESSION_ID_PATTERN, "Invalid session id");
/** A path relative to the working folder. */
export const workspacePath = z.string().max(4_096);
/** The hash of a file when the page read it. */
export const contentHashInput = z.string().regex(/^[0-9a-f]{40}$/);
export const onSession = procedure.input(z.object({ sessionId }));
export const onPath = procedure.input(z.object({ sessionId, path: workspacePath }));
