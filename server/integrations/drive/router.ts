/*
 * Offers the Drive functions as remote procedures and refuses input with missing or empty strings
 * before it reaches them.
 */
import { z } from "zod";
import { procedure, router } from "../procedures.js";
import { copyToUploads, fetchImage, listFolder } from "./drive-procedures.js";

const name = z.string().min(1);
const file = z.object({ id: name, name, mimeType: name });

/**
 * Both file procedures take the same record, so a listed file can be passed on with its id, name
 * and type.
 */
export const driveRouter = router({
  listFolder: procedure.input(z.object({ url: name })).query(({ input }) => listFolder(input)),
  image: procedure.input(file).mutation(({ input }) => fetchImage(input)),
  toUpload: procedure.input(file).mutation(({ ctx, input }) => copyToUploads(ctx, input)),
});
