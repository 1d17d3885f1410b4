import type { RegisteredProject } from "./use-brain-step.js";

/** What was agreed with the client is kept with the team: a project of this machine alone has none. */
export function ScopeStep({ project: { cloudError } }: { project: RegisteredProject }) {
  return (
    <p className="max-w-[70ch] wrap-anywhere">
      {cloudError
        ? `The project was added on this machine but not to Voxbury. ${cloudError}`
        : "Scope needs the project to sync to Voxbury. Turn it on in Project Settings."}
    </p>
  );
}
