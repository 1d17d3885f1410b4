import { createHash } from "node:crypto";
import { readFile, realpath } from "node:fs/promises";
import { relative, sep } from "node:path";
import { isInside } from "../../../lib/paths-inside.js";
import { readJsonFile, updateJsonFile } from "../../../store/json-file.js";
import { getFormatterTrustPath } from "../../../store/paths.js";
import { askGit } from "../../git/ask-git.js";
import type { FormatterSpec } from "./find-formatter.js";

type Approvals = Record<string, string>;

/** Whether a program in the working folder may format its files. */
export interface FormatterTrust {
  /** "committed": the program came with the repository, so it never runs. */
  state: "committed" | "trusted" | "needs-approval";
  display: string;
  real: string;
  hash: string;
}

/** Checks whether the user has allowed a formatter. If the program changes, the user must allow it again. */
export async function formatterTrust(root: string, { command }: FormatterSpec): Promise<FormatterTrust> {
  const real = await realpath(command);
  const shown = relative(root, command);
  const display = shown.startsWith("..") ? command : shown.split(sep).join("/");
  const hash = createHash("sha256")
    .update(await readFile(real))
    .digest("hex");
  const committed = await Promise.all([command, real].map((path) => isCommitted(root, path)));
  if (committed.includes(true)) return { state: "committed", display, real, hash };
  const approvals = (await readJsonFile<Approvals>(getFormatterTrustPath())) ?? {};
  const isApproved = Object.hasOwn(approvals, real) && approvals[real] === hash;
  return { state: isApproved ? "trusted" : "needs-approval", display, real, hash };
}

async function isCommitted(root: string, path: string): Promise<boolean> {
  if (!isInside(path, root)) return false;
  const args = ["--literal-pathspecs", "ls-files", "--error-unmatch", "--", relative(root, path)];
  return (await askGit(root, args, 5_000)).code === 0;
}

export async function recordFormatterTrust({ real, hash }: FormatterTrust): Promise<void> {
  await updateJsonFile<Approvals>(getFormatterTrustPath(), (approvals) => ({ ...approvals, [real]: hash }));
}
