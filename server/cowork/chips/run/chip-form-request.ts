/*
 * Checks a filled-in form field by field and joins the answers into the text of a request, one
 * "label: answer" line for each answered field. Uploads are decoded from base64 into bytes, but
 * nothing is written to disk: the request names the path where the caller has to put them. Uploads
 * and plain values are checked separately and give the same kind of answer, so one loop handles
 * both. The first problem ends the check and comes back as an error text.
 */
import { join } from "node:path";
import { type ChipInputField, fieldText } from "../../../../common/cowork/chip-form.js";
import { isPlainName } from "../../../../common/plain-name.js";

export interface ChipUpload {
  fieldId: string;
  name: string;
  base64: string;
}

export interface InputFile {
  /** Relative to the run folder. */
  relPath: string;
  bytes: Uint8Array;
}

export interface ChipForm {
  values: Record<string, unknown>;
  files: readonly ChipUpload[];
  note: string;
}

const MAX_FILE_BYTES = 10 * 1024 * 1024;
const MAX_FILES_BYTES = 25 * 1024 * 1024;

/**
 * An empty object means that the field was left blank, which is an error only if the field is
 * required.
 */
type Answer = { line?: string; file?: InputFile } | { error: string };

/** Turns a filled-in form into the request of a run. Returns an error for the user if a value is missing or invalid. */
export function buildChipFormRequest(
  fields: readonly ChipInputField[],
  { values, files, note }: ChipForm,
  runDir: string,
): { request: string; files: InputFile[] } | { error: string } {
  const ids = new Set(fields.map(({ id }) => id));
  // Without this check, an answer for a field that the form doesn't have would be dropped and the
  // user wouldn't know.
  const unknown = [...Object.keys(values), ...files.map(({ fieldId }) => fieldId)].find((id) => !ids.has(id));
  if (unknown !== undefined) return { error: `There is no field called ${unknown}.` };

  const lines: string[] = [];
  const accepted: InputFile[] = [];
  for (const field of fields) {
    const uploads = files.filter(({ fieldId }) => fieldId === field.id);
    const answer =
      field.type === "file"
        ? fileAnswer(field, values, uploads, runDir)
        : valueAnswer(field, values, uploads);
    if ("error" in answer) return answer;
    if (answer.line === undefined && field.required) return { error: `${field.label} is required.` };
    if (answer.line !== undefined) lines.push(`${field.label}: ${answer.line}`);
    if (answer.file) accepted.push(answer.file);
  }
  // Each file can pass its own limit and still be too much together: three files of 9 MB make 27
  // MB.
  if (accepted.reduce((sum, { bytes }) => sum + bytes.length, 0) > MAX_FILES_BYTES) {
    return { error: "The files are over 25 MB in all." };
  }
  const more = note.trim();
  // The empty line only separates the note from answers above it. A note alone is enough for a
  // request.
  if (more) lines.push(...(lines.length > 0 ? [""] : []), "Anything else:", more);
  return lines.length > 0
    ? { request: lines.join("\n"), files: accepted }
    : { error: "Fill in the form first." };
}

function valueAnswer(
  field: ChipInputField,
  values: Record<string, unknown>,
  uploads: readonly ChipUpload[],
): Answer {
  if (uploads.length > 0) return { error: `${field.label} doesn't take a file.` };
  // A field id such as "constructor" would otherwise read a property that every object inherits.
  const text = fieldText(field, Object.hasOwn(values, field.id) ? values[field.id] : undefined);
  if (!text) return {};
  return "problem" in text ? { error: text.problem } : { line: text.text };
}

function fileAnswer(
  { id, label }: ChipInputField,
  values: Record<string, unknown>,
  [upload, ...others]: readonly ChipUpload[],
  runDir: string,
): Answer {
  if (Object.hasOwn(values, id)) return { error: `${label} takes a file, not a value.` };
  if (others.length > 0) return { error: `${label} takes one file.` };
  if (!upload) return {};
  const { name, base64 } = upload;
  // Both names become parts of the path below, so neither may lead out of the input folder.
  if (!isPlainName(name) || !isPlainName(id)) return { error: `${label}: that file name isn't allowed.` };
  // Buffer.from skips characters that aren't base64 instead of throwing, so bad text has to be
  // caught before it is decoded.
  if (!isBase64(base64)) return { error: `${label} couldn't be read.` };
  const bytes = Buffer.from(base64, "base64");
  if (bytes.length === 0) return { error: `${label} is empty.` };
  if (bytes.length > MAX_FILE_BYTES) return { error: `${label} is over 10 MB.` };
  // With the field id as a folder, two fields can each take a file called logo.png without one
  // replacing the other.
  const relPath = `input/${id}/${name}`;
  return { line: join(runDir, relPath), file: { relPath, bytes } };
}

/**
 * Checks the length separately, because a pattern that counts groups of characters would exceed the stack for a file of
 * 10 MB.
 */
function isBase64(text: string): boolean {
  return text.length % 4 === 0 && /^[A-Za-z0-9+/]*={0,2}$/.test(text);
}
