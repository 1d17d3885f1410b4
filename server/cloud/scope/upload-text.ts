/*
 * Turns an uploaded document into plain text, or throws an error worded for the user. The file
 * name's ending is checked first, then a PDF is decoded and read while other uploads pass their
 * text through. Both kinds then meet the same checks for blank and overlong text.
 */
import { pdfText } from "../../lib/documents/document-text.js";
import { lengthOfWords } from "../../lib/documents/page-text.js";

export type ScopeUpload =
  { kind: "text"; fileName: string; text: string } | { kind: "pdf"; fileName: string; base64: string };

/** The longest text that one agent call can read. */
const MAX_CHARACTERS = 150_000;
const ENDINGS = { pdf: /\.pdf$/i, text: /\.(md|markdown|txt|docx)$/i };

/** Returns the document's text. Its errors are written for the user. */
export async function extractUploadText(upload: ScopeUpload, signal?: AbortSignal): Promise<string> {
  if (!ENDINGS[upload.kind].test(upload.fileName))
    throw new Error("Unsupported file type. Use PDF, DOCX, Markdown or plain text.");
  const text = upload.kind === "pdf" ? await textOfPdf(upload.base64, signal) : upload.text;
  if (!text.trim()) throw new Error("The file is empty.");
  // Measured with `lengthOfWords`, not `text.length`. Exactly 150,000 still passes.
  if (lengthOfWords(text) > MAX_CHARACTERS)
    throw new Error(
      "The document is too long to extract in one pass. Split it by section and upload the part that holds the scope.",
    );
  return text;
}

async function textOfPdf(base64: string, signal?: AbortSignal): Promise<string> {
  const bytes = Buffer.from(base64, "base64");
  if (bytes.length === 0) throw new Error("The file is empty.");
  const text = await pdfText(bytes, signal);
  // Tells a PDF that yields no text apart from an upload with no bytes.
  if (!text) throw new Error("The PDF has no text layer. Export it with text or upload the source document.");
  return text;
}
