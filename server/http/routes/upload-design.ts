/*
 * Checks the file name, reads the body and stores it, in this order, so a name with a wrong ending
 * is refused before the upload is read.
 */
import { EXAMPLE_EXTENSIONS } from "../../../common/designs/uploads.js";
import { storeDesignUpload } from "../../sites/designs/design-uploads.js";
import { type Answer, sendJson, sentenceOf } from "../exchange.js";
import { readUpload, refuseTooLarge, refuseUpload } from "../read-upload.js";

/** Stores an example file for a design. The page then refers to the file by the returned id. */
export const uploadDesign: Answer = async ({ request, response, query }) => {
  const given = query.get("filename") ?? "";
  const endings = EXAMPLE_EXTENSIONS.map((extension) => `.${extension}`);
  // Only the given name is put in lower case, so an extension in the shared list has to be in
  // lower case to match.
  if (!endings.some((ending) => given.toLowerCase().endsWith(ending))) {
    const sentence = `filename query param ending in one of ${endings.join(", ")} is required`;
    refuseUpload(request, response, 400, sentence);
    return;
  }
  try {
    const bytes = await readUpload(request);
    // Only a missing result counts as too large, since a buffer of length zero is truthy.
    if (!bytes) {
      refuseTooLarge(request, response, given);
      return;
    }
    // Storing finishes before the 200 is sent, so a failure there can still become the 500 below.
    sendJson(response, 200, await storeDesignUpload(given, bytes));
  } catch (error) {
    sendJson(response, 500, { error: sentenceOf(error, "upload failed") });
  }
};
