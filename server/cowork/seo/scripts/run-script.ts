import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { rootCertificates } from "node:tls";
import { parseCsv } from "../../../../common/csv.js";
import { targetExists } from "../../../lib/file-there.js";
import { resolvePython } from "../../../lib/process/resolve-python.js";
import { runProcess } from "../../../lib/process/run-process.js";
import { untilServerStops } from "../../../lib/process/until-server-stops.js";
import { getBundledSkillsDir } from "../../../store/paths.js";

export type SeoScript =
  | "rankmath_apply"
  | "redirect_audit"
  | "validate_destinations"
  | "gsc_parse"
  | "wayback_recover"
  | "redirect_map_build"
  | "classify_pages";

export interface ScriptOptions {
  timeoutMs?: number;
  onProgress?(line: string): void;
}

interface ScriptRun extends ScriptOptions {
  /** The content of the input files, by their names in the run's folder. */
  inputs?: Readonly<Record<string, string | Uint8Array>>;
  /** `at` returns the path of a file in the run's folder. */
  args(at: (name: string) => string): string[];
  /** What isn't possible without Python, such as "the merge cannot run". Part of the error message. */
  purpose?: string;
}

export interface ScriptOutcome {
  summary: string;
  /** The text of each output file. Empty if the script didn't write it. */
  files: Readonly<Record<string, string>>;
  error?: string;
  /** The script's time limit, if the script was ended because of it. */
  stoppedAfterMs?: number;
}

const TIME_LIMIT_MS = 300_000;
const MAX_ERROR_LENGTH = 400;

export const scriptPath = (name: SeoScript) =>
  join(getBundledSkillsDir(), "gsc-redirect-recovery", "scripts", `${name}.py`);

const pythonName = () => (process.platform === "win32" ? "Python 3" : "python3");

/** Runs a script in a temporary folder and returns the files that it was asked to write. */
export async function runSeoScript(
  name: SeoScript,
  outputs: readonly string[],
  {
    inputs = {},
    args,
    purpose = "the SEO scripts cannot run",
    timeoutMs = TIME_LIMIT_MS,
    onProgress,
  }: ScriptRun,
): Promise<ScriptOutcome> {
  const failed = (error: string): ScriptOutcome => ({ summary: "", files: {}, error });
  const script = scriptPath(name);
  const isBundled = await targetExists(script);
  if (!isBundled) return failed(`The ${name} script is not bundled with this build.`);
  const noPython = `${pythonName()} is not installed, so ${purpose}.`;
  const python = await resolvePython();
  if (!python) return failed(noPython);

  const folder = await mkdtemp(join(tmpdir(), "plenara-seo-"));
  const at = (file: string) => join(folder, file);
  try {
    // Give the script our certificates. Python's own installer for macOS contains none, so every page would look dead.
    await writeFile(at("certificates.pem"), rootCertificates.join("\n"));
    for (const [file, content] of Object.entries(inputs)) await writeFile(at(file), content);
    const { code, stdout, stderr, timedOut } = await untilServerStops(undefined, (stop) =>
      runProcess(python.command, [...python.args, "-u", script, ...args(at)], {
        // Make Python use UTF-8 on Windows as well, and keep it from putting its compiled files into the app.
        env: {
          ...process.env,
          PYTHONUTF8: "1",
          PYTHONDONTWRITEBYTECODE: "1",
          PLENARA_CA_FILE: at("certificates.pem"),
        },
        timeoutMs,
        signal: stop,
        onLine: (line) => {
          if (line.trim() !== "") onProgress?.(line.trim());
        },
      }),
    );
    const texts = await Promise.all(outputs.map((file) => readFile(at(file), "utf8").catch(() => "")));
    const files = Object.fromEntries(outputs.map((file, index) => [file, texts[index] ?? ""]));
    const summary = stdout.trim();
    if (timedOut) {
      const error = `${name} ran past its time limit. Try a smaller batch.`;
      return { summary, files, error, stoppedAfterMs: timeoutMs };
    }
    if (code === 0) return { summary, files };
    const reason = /\bENOENT\b/.test(stderr) && stdout === "" ? noPython : stderr.trim();
    return { summary, files, error: (reason || `The ${name} script failed.`).slice(0, MAX_ERROR_LENGTH) };
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => undefined);
  }
}

export const rowsOf = (text: string | undefined) => parseCsv(text ?? "").rows;

/**
 * Returns the text after the last blank line, which is the script's summary. The lines before it are about single
 * pages.
 */
export function lastParagraph(text: string): string {
  return (
    text
      .trim()
      .split(/\n\s*\n/)
      .at(-1) ?? ""
  );
}
