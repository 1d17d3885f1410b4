import { getDocument } from "pdfjs-dist/legacy/build/pdf.mjs";
import * as pdfWorker from "pdfjs-dist/legacy/build/pdf.worker.mjs";
import { withFormFields } from "./form-fields.js";
import { mirrorRightToLeft } from "./from-right.js";
import { lengthOfWords, pageText } from "./page-text.js";
import { rulesOn } from "./rules-on-page.js";
import { uprightPage } from "./upright-page.js";

/** No caller needs a longer text. */
const ENOUGH_CHARACTERS = 150_000;

/** Returns the text of a PDF. Blocks the thread until it is done. */
export async function pdfTextSync(data: Uint8Array): Promise<string> {
  // Give the library its worker, because it can't find the worker's file once both are bundled into one program.
  Object.assign(globalThis, { pdfjsWorker: pdfWorker });
  const document = await getDocument({
    data,
    isEvalSupported: false,
    disableFontFace: true,
    useSystemFonts: false,
    // Skip the images, because we only need the text and decoding them takes time.
    maxImageSize: 0,
    verbosity: 0,
  }).promise;
  const blocks: string[] = [];
  let length = 0;
  for (let number = 1; number <= document.numPages && length <= ENOUGH_CHARACTERS; number++) {
    const page = await document.getPage(number);
    const { items } = await page.getTextContent();
    // A broken field must not prevent us from reading the page.
    const fields = await page.getAnnotations().catch(() => []);
    const [, , width = 0, height = 0] = page.view;
    const drawn = { pieces: items.filter((item) => "str" in item), fields, width, height };
    const upright = uprightPage(drawn);
    // Only search for lines that strike out text on upright pages. On a page that is written sideways, their positions
    // would be wrong.
    const rules = upright === drawn ? await rulesOn(page).catch(() => []) : [];
    const { pieces, ...read } = mirrorRightToLeft({ ...upright, rules });
    const text = pageText(withFormFields(pieces, read.fields), read.rules);
    page.cleanup();
    if (!text) continue;
    const block = `[page ${number}]\n${text}`;
    blocks.push(block);
    length += lengthOfWords(block);
  }
  return blocks.join("\n\n");
}
