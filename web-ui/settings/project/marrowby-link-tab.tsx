/*
 * Shows and changes the link between a board and a Marrowby project. The link query decides
 * between three views: advice to connect, an explanation for boards without a shared link, or the
 * editable link. In the editable view, the project can be picked from a list or looked up by the
 * repository's git remote, and both ways save through the same link change function. The page
 * shows a new link once that function has reloaded the query.
 */
import { useState } from "react";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { ExternalLink } from "../../kit/external-link.js";
import { Failure } from "../../kit/failure.js";
import { Field } from "../../kit/field.js";
import { useSavedChoice } from "../../kit/forms/saved-choice.js";
import { type RpcOutputs, rpc, server } from "../../kit/rpc.js";
import { TextWithSettingsPaths } from "../../kit/text-with-settings-paths.js";
import { MarrowbyProjectPicker } from "../../shell/marrowby-project-picker.js";
import { type MarrowbyProject, marrowbyProjectLabel } from "../../shell/marrowby-projects.js";
import { ReadState } from "../../shell/read-state.js";
import { SavedSwitch } from "../dialog/saved-switch.js";
import { AutoLogTimeSwitch } from "./auto-log-time-switch.js";
import { useLinkChange } from "./link-change.js";
import { TicketStatusMapEditor } from "./ticket-status-map-editor.js";

/**
 * For this long, mounting the picker again uses the cached status instead of requesting it again.
 */
const STATUS_FRESH_MS = 15_000;

type Link = RpcOutputs["marrowby"]["projectLink"];

/** Shows which Marrowby project the board is linked to. */
export function MarrowbyLinkTab({ slug }: { slug: string }) {
  const link = rpc.marrowby.projectLink.useQuery({ slug });
  return (
    <ReadState query={link} waiting="Loading...">
      {(data) => {
        // Checked before `shared`, so a computer without a connection gets the advice to connect
        // even if the board has a shared link.
        if (!data.connected) {
          return (
            <p className="text-muted">
              <TextWithSettingsPaths>
                Marrowby is not connected on this computer. Connect it in Settings → Connections →
                Integrations, then come back here to link this project.
              </TextWithSettingsPaths>
            </p>
          );
        }
        if (data.shared) return <SharedLink slug={slug} link={data} />;
        return (
          <div className="flex flex-col gap-5">
            <p className="text-muted">
              This board is not synced to Voxbury, so it has no shared Marrowby link. Log Time finds the
              Marrowby project from the repository's git remote instead.
            </p>
            <AutoLogTimeSwitch slug={slug} />
          </div>
        );
      }}
    </ReadState>
  );
}

/**
 * The project choice shows only while the link is enabled, and the status map also needs a project
 * key. The switch sends just `enabled`, so turning it off doesn't send a change of the project.
 * Choosing null sends null for both key and name. An empty name is sent as null too, and a null
 * name is read back as "".
 */
function SharedLink({ slug, link }: { slug: string; link: Link }) {
  const change = useLinkChange(slug);
  const { enabled, projectKey, projectName } = link;
  return (
    <div className="flex flex-col gap-5">
      <SavedSwitch
        label="Marrowby enabled for this project"
        hint="When on, the New Task dialog offers Marrowby tickets and Log Time starts on this project. Shared with everyone on the project."
        checked={enabled}
        onSave={(isOn) => change({ enabled: isOn })}
      />
      <AutoLogTimeSwitch slug={slug} />
      {enabled && (
        <ProjectChoice
          slug={slug}
          linked={projectKey ? { key: projectKey, name: projectName ?? "" } : null}
          onLink={(project) =>
            change({ projectKey: project?.key ?? null, projectName: project?.name || null })
          }
        />
      )}
      {enabled && projectKey && <TicketStatusMapEditor slug={slug} projectKey={projectKey} link={link} />}
    </div>
  );
}

interface ProjectChoiceProps {
  slug: string;
  /**
   * Null while no project is linked.
   */
  linked: MarrowbyProject | null;
  /**
   * Must reject if saving fails, because the callers below report success as soon as it resolves.
   */
  onLink: (project: MarrowbyProject | null) => Promise<unknown>;
}

/**
 * Keeps two separate saved choices: `link` for a project that the user picks, and `resolve` for
 * the lookup by git remote. Each has its own saving state and error, and the error of `link` is
 * shown first if both have one.
 */
function ProjectChoice({ slug, linked, onLink }: ProjectChoiceProps) {
  const { data: status } = rpc.marrowby.status.useQuery(undefined, { staleTime: STATUS_FRESH_MS });
  // The outcome of the last lookup. Candidates are set only if several projects match, and they
  // are shown as buttons.
  const [found, setFound] = useState<{ text: string; candidates?: MarrowbyProject[] } | null>(null);
  // The lookup result is cleared only after the link is saved. If saving fails, the candidates
  // stay on the page and can be chosen again.
  const link = useSavedChoice(async (project: MarrowbyProject | null) => {
    await onLink(project);
    setFound(null);
  });
  // Needs no value, so the button starts it with undefined.
  const resolve = useSavedChoice(async () => {
    // Clears the earlier result first, so its candidates can't be chosen during the new lookup or
    // after it fails.
    setFound(null);
    // Only a failed lookup gets this wording. An error from `onLink` further down passes through
    // as it is.
    const { remote, projects } = await server.marrowby.projectsForRepo.query({ slug }).catch((error) => {
      throw new Error(errorSentence(error, "Marrowby could not resolve the remote."));
    });
    // Sorts out the three cases: no projects leave `only` undefined, one project leaves `others`
    // empty, and three projects give `others` a length of 2.
    const [only, ...others] = projects;
    // Comes before the check for an empty list, because the message there names the remote and
    // would otherwise say "null".
    if (remote === null) setFound({ text: "This project's folder has no git remote to look up." });
    else if (!only) {
      const advice =
        "Add this remote on the Marrowby project, or create the project in Marrowby, then resolve again.";
      setFound({ text: `No Marrowby project lists ${remote}. ${advice}` });
    } else if (others.length > 0) {
      // Nothing is linked yet in this case. The user's click on a candidate goes through
      // `link.choose`, which saves it and then removes this message.
      const text = `${projects.length} Marrowby projects list ${remote}. Choose one:`;
      setFound({ text, candidates: projects });
    } else {
      // A single match is linked without asking. The message follows the await, so it appears only
      // if the link was saved.
      await onLink(only);
      setFound({ text: `Linked to ${marrowbyProjectLabel(only)}.` });
    }
  });
  return (
    <div className="flex flex-col gap-3">
      <Field label="Marrowby project">
        <MarrowbyProjectPicker
          value={linked?.key ?? null}
          pinned={linked ? [linked] : []}
          placeholder="Not linked"
          disabled={link.isSaving}
          onChange={link.choose}
        />
      </Field>
      <div className="flex flex-wrap items-center gap-4">
        <Button type="button" size="sm" disabled={resolve.isSaving} onClick={() => resolve.choose(undefined)}>
          {resolve.isSaving ? "Resolving..." : "Resolve from git remote"}
        </Button>
        {status?.baseUrl && (
          <ExternalLink href={`${status.baseUrl}/projects`} className="sentence-link">
            Open Marrowby projects
          </ExternalLink>
        )}
      </div>
      {found && (
        <div role="status">
          <p className="wrap-anywhere">{found.text}</p>
          <div className="mt-2 flex flex-wrap gap-2">
            {found.candidates?.map((project) => (
              <Button
                key={project.key}
                type="button"
                size="sm"
                disabled={link.isSaving}
                onClick={() => link.choose(project)}
              >
                {marrowbyProjectLabel(project)}
              </Button>
            ))}
          </div>
        </div>
      )}
      <Failure>{link.error ?? resolve.error}</Failure>
    </div>
  );
}
