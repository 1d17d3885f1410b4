import { errorMessage } from "../../lib/log.js";
import type { FocusContext } from "../context.js";
import { focusWorkdir, withFileErrors } from "../guards.js";
import { type FormatterSpec, findFormatter } from "./formatters/find-formatter.js";
import { formatterTrust } from "./formatters/formatter-trust.js";
import { runFileFormatter, runStdinFormatter } from "./formatters/run-formatter.js";
import { type LineEnd, readWorkspaceFile } from "./read-file.js";
import { withFileLocks } from "./with-file-locks.js";
import { resolveInWorkspace } from "./workspace-path.js";
import { writeWorkspaceFile } from "./write-file.js";

export interface SaveInput {
  sessionId: string;
  path: string;
  content: string;
  baseHash: string | null;
  eol: LineEnd;
  format: boolean;
}

export interface SaveAnswer {
  hash: string;
  /** Only set if the saved text differs from the one that was sent. */
  content?: string;
  formatter: string | null;
  formatError?: string;
  /** A program in the folder that could format this file if the user allowed it. */
  formatApproval?: { name: string; binary: string };
}

type FormatNotes = Pick<SaveAnswer, "formatError" | "formatApproval">;

/**
 * Saves what the user typed. With `format`, also runs the formatter of the file's project, but saves the text even if
 * that fails.
 */
export async function saveFile(ctx: FocusContext, input: SaveInput): Promise<SaveAnswer> {
  const { sessionId, path, content, baseHash: expected, eol } = input;
  const folder = await focusWorkdir(ctx, sessionId);
  const workspace = await ctx.getFocusWorkspace();
  return withFileErrors(async () => {
    const target = await resolveInWorkspace(folder, path, { forWrite: true });
    // Check the target of a symlink, because that is the file that an agent may be working on.
    const assertWritable = () => workspace.assertFileWritable(folder, [target.rel]);
    return withFileLocks([target.abs], async () => {
      await assertWritable();
      const notes: FormatNotes = {};
      const spec = input.format ? await chooseFormatter(ctx, sessionId, target, notes) : null;
      const text = spec?.mode === "stdin" ? await formatText(spec, content, notes) : content;
      let saved = await writeWorkspaceFile(folder, path, { text, expected, eol, assertWritable });
      let savedText = text;
      const rewritten = spec?.mode === "file" && (await rewrite(spec, target.abs, assertWritable, notes));
      const read = rewritten ? await readWorkspaceFile(folder, path) : null;
      if (read?.kind === "text") {
        saved = { hash: read.hash };
        savedText = read.content;
      }
      return {
        ...saved,
        ...(savedText !== content && { content: savedText }),
        formatter: spec?.name ?? null,
        ...notes,
      };
    });
  });
}

async function chooseFormatter(
  ctx: FocusContext,
  sessionId: string,
  { realRoot, rel }: { realRoot: string; rel: string },
  notes: FormatNotes,
): Promise<FormatterSpec | null> {
  const session = await (await ctx.getFocusStore()).get(sessionId);
  if (!session?.formatOnSave) return null;
  try {
    const spec = await findFormatter(realRoot, rel);
    if (!spec?.local) return spec;
    const { state, display } = await formatterTrust(realRoot, spec);
    if (state === "trusted") return spec;
    if (state === "committed") notes.formatError = committedSentence(spec.name);
    else notes.formatApproval = { name: spec.name, binary: display };
  } catch (error) {
    notes.formatError = errorMessage(error);
  }
  return null;
}

export function committedSentence(name: string): string {
  return `${name} in this folder is committed to the repository, so Focus will not run it`;
}

/**
 * Lets a formatter rewrite the saved file. If that fails, returns false and adds the error to `notes`, because the text
 * itself has been saved.
 */
async function rewrite(
  spec: FormatterSpec,
  file: string,
  assertWritable: () => Promise<void>,
  notes: FormatNotes,
): Promise<boolean> {
  try {
    await assertWritable();
  } catch (error) {
    notes.formatError = errorMessage(error);
    return false;
  }
  const result = await runFileFormatter(spec, file);
  if (!result.ok) notes.formatError = result.message;
  return result.ok;
}

async function formatText(spec: FormatterSpec, content: string, notes: FormatNotes): Promise<string> {
  const result = await runStdinFormatter(spec, content);
  if (!result.ok) notes.formatError = result.message;
  else if (result.text === "" && content !== "") notes.formatError = `${spec.name} returned nothing`;
  else return result.text.replaceAll("\r\n", "\n");
  return content;
}
