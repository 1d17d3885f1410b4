/*
 * Sends the approved files to the cloud, checking each against the manifest that the stage step
 * recorded. `uploadStep` lets an `Upload` send what this machine has. If a file is missing or
 * different, it stages the site again and calls `send` once more on the same object, which
 * remembers what was already sent. Refusals and a sealed version are collected in that object and
 * judged only at the end.
 */
import { join } from "node:path";
import { isObject } from "../../../../common/json.js";
import { errorMessage } from "../../../lib/log.js";
import { NOTHING } from "../../../store/cloud/answer-shapes.js";
import { askCloud, CLOUD_LONG_LIMIT_MS } from "../../../store/cloud/ask-cloud.js";
import { isRefusal } from "../../../store/cloud/cloud-error.js";
import { mapInParallel } from "../../../store/trust/map-in-parallel.js";
import { sendFile } from "../../publish/send-file.js";
import { DESCRIBE_BRAIN_REFUSAL } from "../brain-api.js";
import { runPath } from "../cloud-runs.js";
import type { MachineStep, MachineStepRunner } from "../machine-step.js";
import { contentTypeOf } from "./content-type.js";
import { isSameManifest, type ManifestEntry, manifestOf, sha256Of } from "./manifest.js";
import { fetchedDir } from "./stage.js";
import { stageSite } from "./stage-site.js";
import { runLogged, type StepLog } from "./step-log.js";

const UPLOADS_AT_ONCE = 4;
const MEGABYTE = 1024 * 1024;
/** Leaves enough time for several files that share the connection. */
const LIMIT_MS_PER_MB = 10_000;
const CHANGED = "The staged files no longer match the approved manifest. Start a new run.";

/** Uploads the approved files, and no others. */
export const uploadStep: MachineStepRunner = (step) =>
  runLogged(step.signal, async (log) => {
    // The manifest comes from the run's recorded data, so it is checked before its paths are used.
    const manifest = manifestOf(step.data.manifest);
    if (!manifest) throw new Error("The stage step recorded no files.");
    const upload = new Upload(step, manifest);
    if (!(await upload.send())) {
      log.add(
        "The staged files are not on this machine as approved; rebuilding them from the recorded source.",
      );
      await restage(step, manifest, log);
      if (!(await upload.send())) throw new Error(CHANGED);
    }
    const bytes = manifest.reduce((sum, { size }) => sum + size, 0);
    // Logged before failures are thrown, so the output shows how far the upload got.
    log.add(`PUT ${upload.sent.size} of ${manifest.length} files (${bytes} bytes).`);
    if (upload.failures.length > 0) throw new Error(upload.failures.join("\n"));
    if (upload.isSealed)
      log.add("The version was already sealed by an earlier attempt; nothing more to send.");
    return undefined;
  });

/**
 * Stages the files again from the recorded source. Throws if they differ from the approved ones, for example because
 * this program has been updated since.
 */
async function restage(step: MachineStep, manifest: readonly ManifestEntry[], log: StepLog): Promise<void> {
  const dir = await fetchedDir(step, log);
  const staged = await stageSite(dir, join(step.scratchDir, "staged"), step.signal).catch(
    (error: unknown) => {
      step.signal.throwIfAborted();
      throw new Error(`${errorMessage(error)}\n${CHANGED}`);
    },
  );
  // Approval was given for exactly these files. Rebuilt ones that differ must not be sent, even if
  // staging them worked.
  if (!isSameManifest(staged.manifest, manifest)) throw new Error(CHANGED);
}

/**
 * Keeps the progress of one upload across several calls of `send`.
 */
class Upload {
  readonly sent = new Set<string>();
  readonly failures: string[] = [];
  isSealed = false;

  constructor(
    private readonly step: MachineStep,
    private readonly manifest: readonly ManifestEntry[],
  ) {}

  /**
   * Uploads the files that haven't been sent yet. Returns false if a file on this machine is missing or differs from
   * the approved one.
   */
  async send(): Promise<boolean> {
    const { scratchDir, signal } = this.step;
    const left = this.manifest.filter(({ path }) => !this.sent.has(path));
    let isApproved = true;
    await mapInParallel(left, UPLOADS_AT_ONCE, async (entry) => {
      // Once one file fails, differs or meets a sealed version, no further file is started. Up to
      // three others may already be under way, so there can be more than one failure.
      if (!isApproved || this.isSealed || this.failures.length > 0) return;
      signal.throwIfAborted();
      const file = join(scratchDir, "staged", entry.path);
      // A file that can't be read gives null, which equals no checksum, so it counts as different.
      if ((await sha256Of(file).catch(() => null)) !== entry.sha256) isApproved = false;
      else await this.put(entry, file);
    });
    // False asks the caller to stage again, which can't help against a refusal or a sealed
    // version. True therefore doesn't mean that everything was sent; the caller still has to look
    // at `failures`.
    return isApproved || this.isSealed || this.failures.length > 0;
  }

  private async put({ path, size }: ManifestEntry, file: string): Promise<void> {
    const { run, brain, config, signal } = this.step;
    // Encodes each part by itself, so that slashes keep separating folders: `a b/c#.html` becomes
    // `a%20b/c%23.html`.
    const address = path.split("/").map(encodeURIComponent).join("/");
    try {
      await askCloud(brain(config), `${runPath(run.id)}/files/${address}`, NOTHING, {
        method: "PUT",
        headers: { "content-type": await contentTypeOf(path, file) },
        send: sendFile(file),
        signal,
        explain: DESCRIBE_BRAIN_REFUSAL,
        silenceMs: CLOUD_LONG_LIMIT_MS + (size / MEGABYTE) * LIMIT_MS_PER_MB,
      });
      this.sent.add(path);
    } catch (error) {
      // An upload that was stopped must not be recorded as a refused file.
      signal.throwIfAborted();
      // Only a 409 whose body says `sealed` means that the version is complete. Other errors,
      // including other conflicts, count as failures of this file.
      if (isRefusal(error, 409) && isObject(error.body) && error.body.sealed === true) this.isSealed = true;
      else this.failures.push(`${path}: ${errorMessage(error)}`);
    }
  }
}
