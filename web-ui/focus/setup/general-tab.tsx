/*
 * Lays out the general settings of a session and picks the fields that suit its runtime. The form
 * keeps no state of its own: it shows values from the session record, sends the choices made here
 * through chooseSetup, and lets savedTextOf supply the value and the saving of its text fields.
 * The nested components get the same session record and handle their own fields.
 */
import type { FocusSession } from "../../../common/records/focus-session.js";
import { Field } from "../../kit/field.js";
import { SavedField } from "../../kit/forms/saved-field.js";
import { Select } from "../../kit/select.js";
import { useBoardProjects } from "../launcher/session-list.js";
import { ColorSwatches } from "../model/color-swatches.js";
import { projectOfFolder } from "../model/session-list.js";
import { chooseSetup } from "../session/setup-changes.js";
import { ClaudeFolders } from "./claude-folders.js";
import { LocalEndpoint } from "./local-endpoint.js";
import { ModelFields } from "./model-fields.js";
import { TrackedCardField } from "./tracked-card-field.js";
import { savedTextOf } from "./typed-texts.js";
import { WorkingFolder } from "./working-folder.js";

/**
 * Choosing another runtime sends a patch with nothing but the runtime in it. The fields that
 * disappear therefore aren't cleared from here, and their stored values can show again when the
 * user switches back. Any value of the select other than "local" is sent as "claude".
 */
export function GeneralTab({ session }: { session: FocusSession }) {
  const { id, runtime, workingProjectDir } = session;
  const projects = useBoardProjects();
  // The project is derived from the folder on each render instead of being stored, so it follows a
  // change of folder. The folder field and the tracked card field receive the same result and
  // can't disagree about it.
  const project = projectOfFolder(workingProjectDir, projects);
  // Decides more than the model fields. With "claude", the color, Claude's folders and the
  // front-loaded context are shown too; with the other runtime, the endpoint replaces the model
  // fields and those three are left out. The folder, name and tracked card stay in both cases,
  // though the help for the name differs.
  const isClaude = runtime === "claude";
  return (
    <div className="flex flex-col gap-4">
      <WorkingFolder session={session} projects={projects} project={project} />
      <Field
        label="Runtime"
        help="Claude Code is Claude in a terminal, with all its tools. Local LLM is a plain chat with a model of your own."
      >
        <Select
          value={runtime}
          onChange={({ target: { value } }) =>
            chooseSetup(id, { runtime: value === "local" ? "local" : "claude" })
          }
        >
          <option value="claude">Claude Code</option>
          <option value="local">Local LLM</option>
        </Select>
      </Field>
      {/* The tour highlights these fields together. */}
      <div data-tour="setup-name" className="flex flex-col gap-4">
        {isClaude ? <ModelFields session={session} /> : <LocalEndpoint session={session} />}
        <div data-tour-field="">
          <SavedField
            label="Session name"
            help={
              isClaude
                ? "A label for the session. Also sent as /rename after spawn so it shows on the terminal tab."
                : "A label for the session so you can tell it apart in the sidebar."
            }
            {...savedTextOf(session, "name")}
          />
        </div>
      </div>
      {isClaude && (
        <Field
          label="Color"
          help="A dot color for the session, sent as /color after spawn. Purely visual — it helps you tell sessions apart at a glance."
        >
          <ColorSwatches value={session.color} onChange={(color) => chooseSetup(id, { color })} />
        </Field>
      )}
      {isClaude && <ClaudeFolders session={session} />}
      {isClaude && (
        <div data-tour="frontload-field">
          <SavedField
            isMultiline
            label="Front-loaded context"
            placeholder="e.g. Follow the 5-stage pipeline in CLAUDE.md. Always run the full test suite before committing. Never push."
            help="A reusable prompt sent to the session right after the skills and MCP servers are primed — before you start working. Ideal for standing instructions you repeat across sessions (conventions, a pipeline to follow, a checklist). It's saved with the session, so it travels with templates."
            {...savedTextOf(session, "frontloadedContext")}
          />
        </div>
      )}
      <TrackedCardField session={session} boardProject={project} />
    </div>
  );
}
