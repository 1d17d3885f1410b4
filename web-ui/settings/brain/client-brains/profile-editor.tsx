/*
 * Renders the form for one client's load setup and keeps its edits in a draft, so that the stored
 * setup changes only on Save. Field changes go into the draft and clear the last estimate. Save
 * and Estimate both begin by fetching the overview again, laying the user's edits over it and
 * validating the result; only a valid setup is sent. Messages from the last attempt stay in state
 * and are filtered against the current form on each render. While either job runs, the fields are
 * disabled, so the form can't change under it.
 */
import { useRef, useState } from "react";
import { selectableModels } from "../../../../common/claude-models.js";
import { parseDomainList } from "../../../../common/email-domains.js";
import type { BrainLoadEstimate } from "../../../../common/records/brain-load.js";
import { Button } from "../../../kit/button.js";
import { DateInput } from "../../../kit/date-input.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { Field } from "../../../kit/field.js";
import { confirmAndDiscard, DraftKind } from "../../../kit/forms/drafts.js";
import { UnsavedMark } from "../../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../../kit/forms/use-draft.js";
import { Input, Textarea } from "../../../kit/input.js";
import { MultiSelect } from "../../../kit/multi-select.js";
import { cloudRead, longCall, rpc, server } from "../../../kit/rpc.js";
import { SearchableSelect } from "../../../kit/searchable-select.js";
import { optionsOf, Select } from "../../../kit/select.js";
import { Switch } from "../../../kit/switch.js";
import { showToast } from "../../../kit/toast-store.js";
import { labelName } from "../../../shell/mail/label-name.js";
import { pageCache } from "../../../shell/page-cache.js";
import { SettingsSection } from "../../dialog/settings-section.js";
import { EstimateLine } from "./estimate-line.js";
import {
  changedProjects,
  type EditorTarget,
  type LoadProfileForm,
  loadProblems,
  type Overview,
  profileFromForm,
  storedLoadForm,
  validateLoadProfile,
  withProjects,
} from "./load-form.js";

/**
 * The editor starts no run itself. It passes `runNow` on to `onSaved`, together with the slug that
 * the server returned, because a new brain has no slug before it is saved.
 */
interface LoadProfileEditorProps {
  target: EditorTarget;
  overview: Overview;
  onClose: () => void;
  onSaved: (clientSlug: string, runNow: boolean) => void;
}

/** Setups that aren't saved yet, by client. */
export const loadDrafts = new DraftKind<LoadProfileForm>("brain-load");
/**
 * An existing setup goes by its client's slug, and a new setup for an existing brain by that
 * brain's slug. Setups for brains that don't exist yet share the name "new", so there is one such
 * draft at a time.
 */
export const draftNameOf = ({ profile, startWith }: EditorTarget) =>
  profile?.clientSlug ?? startWith ?? "new";

/**
 * Stands for a `saveTo` of null in the department select, whose option values must be strings. The
 * empty string is not free for this, because it marks the "Pick a department" option.
 */
const ORGANIZATION = ":org";

/** Edits how this machine fills a client's brain. */
export function LoadProfileEditor({ target, overview, onClose, onSaved }: LoadProfileEditorProps) {
  // Null for a new setup. Only then can the client brain be chosen, and Save sends no `began`.
  const { profile } = target;
  const { brains, agents, departments } = overview;
  // Until this list has loaded, no project's client domains are known, and the chosen projects are
  // shown by their slugs.
  const local = rpc.project.list.useQuery().data ?? [];
  // If the labels can't be read, only the hint at their field changes. The rest of the editor,
  // including the Gmail search, stays usable.
  const labels = rpc.inbox.listLabels.useQuery(undefined, { ...cloudRead, retry: false });
  const draft = useDraft(loadDrafts, draftNameOf(target), storedLoadForm(target, overview, local));
  const form = draft.value;
  // The text of the domains field while the user types in it, otherwise null. If the field showed
  // the parsed list during typing, a comma just typed or a half-finished domain could vanish or be
  // rewritten under the cursor.
  const [domainText, setDomainText] = useState<string | null>(null);
  const [estimate, setEstimate] = useState<BrainLoadEstimate | null>(null);
  // What the last attempt to save or estimate found. It is not updated while the user types;
  // `left` below removes what has been fixed since then.
  const [problems, setProblems] = useState<readonly string[]>([]);
  // The job that is running. It also locks the fields, so what is validated is what the user sees
  // until the job ends.
  const [work, setWork] = useState<"save" | "estimate" | null>(null);
  // Lets Cancel stop a running estimate. A ref is enough, because nothing on screen depends on it.
  const estimating = useRef<AbortController>(null);
  const editor = useRef<HTMLDivElement>(null);

  // All edits of the form must go through here. An estimate describes the settings it was made
  // with, so it is removed as soon as one of them changes.
  const change = (part: Partial<LoadProfileForm>) => {
    draft.change(part);
    setEstimate(null);
  };
  // Sets the projects and the client domains together, so that a deselected project's domains go
  // with it. `withProjects` compares with the projects that the form still has, so it must run
  // before the change. `more` is for fields that must change in the same step; its own projects or
  // domains would be overwritten.
  const chooseProjects = (projects: readonly string[], more: Partial<LoadProfileForm> = {}) => {
    const { domains } = withProjects(form, projects, local);
    change({ ...more, projects: [...projects], domains });
  };
  // Switches a new setup to another client brain, or to a new one if the slug is empty. Projects
  // that the user added stay, and those linked to the previous brain are replaced. With projects
  // "shop" and "blog", of which "shop" is linked, a switch to a brain with "bistro" gives "blog"
  // and "bistro".
  const chooseBrain = (slug: string) => {
    const brain = brains.find((other) => other.slug === slug);
    const linked = brain?.projects ?? [];
    // Remove the projects that were only chosen because of the previous client.
    const own = form.projects.filter((project) => !form.linked.includes(project));
    // `linked` must change along with the brain, because the next switch uses it to tell linked
    // projects from the user's own. For a new brain all three are empty, which also makes the name
    // editable again.
    const chosen = { clientSlug: brain?.slug ?? "", clientName: brain?.name ?? "", linked };
    chooseProjects([...new Set([...own, ...linked])], chosen);
  };
  /**
   * Reads departments, agents and links again, because they may have changed since the form was opened. Returns what to
   * save, or null if something is missing or invalid.
   */
  const readLatestSetup = async () => {
    // A stale time of 0 makes this ask the server even if the cached overview is recent.
    const now = await pageCache.brainLoad.list.fetch(undefined, { staleTime: 0, trpc: longCall });
    if (!now.enabled) throw new Error("Load the Brain is not switched on for your organization.");
    // `typed` holds the values that the user has changed, and `began` the values that those fields
    // had before.
    const { typed, began } = loadDrafts.entryOf(draftNameOf(target)).edits;
    const stored = storedLoadForm(target, now, local);
    // Edited fields win. The others take what is stored now, so a colleague's change to a field
    // that the user didn't touch is not reverted.
    const latest = { ...stored, ...typed };
    const found = validateLoadProfile(latest, now.agents, now.departments);
    // Also runs when nothing was found, which clears the messages of the previous attempt.
    setProblems(found);
    if (found.length > 0) return null;
    const linked = now.brains.find(({ slug }) => slug === latest.clientSlug)?.projects ?? [];
    // The list that the user's choice is compared with. After a switch of brain it is the new
    // brain's projects, otherwise the projects from before the first edit, or the current ones if
    // they were not edited. If it was "shop", the user added "blog" and a colleague linked "docs",
    // the result is "shop", "docs" and "blog".
    const atStart = typed.linked ?? began.projects ?? latest.linked;
    const projects = changedProjects(linked, atStart, latest.projects);
    // `profileFromForm` throws without a chosen department, so this must come after the
    // validation. `began` is the stored setup with the edited fields set back to their earlier
    // values, which shows the server what the edits were based on.
    return {
      config: profileFromForm(latest),
      projects,
      began: profile ? profileFromForm({ ...stored, ...began }) : undefined,
    };
  };
  const runEstimate = async () => {
    const abort = new AbortController();
    // Set before the first wait, so that Cancel can stop the estimate from the start.
    estimating.current = abort;
    setWork("estimate");
    try {
      const setup = await readLatestSetup();
      // Reading the setup doesn't get the signal, so check here whether the user has cancelled in
      // the meantime.
      if (setup && !abort.signal.aborted) {
        const options = { ...longCall, signal: abort.signal };
        setEstimate(await server.brainLoad.estimate.query({ config: setup.config }, options));
      }
    } catch (error) {
      // After Cancel, the aborted request ends up here too. That is no error to tell the user
      // about.
      if (!abort.signal.aborted) showToast(errorSentence(error, "Could not estimate."), "error");
    }
    // Reached after a result, an invalid setup and an error alike, because the errors are caught
    // above. Otherwise the fields would stay locked.
    setWork(null);
  };
  // Validates, saves, refreshes the cached lists and then hands over to `onSaved`. After a success
  // `work` stays set, so the buttons can't start a second save while the caller takes over.
  const save = async (runNow: boolean) => {
    setWork("save");
    try {
      const setup = await readLatestSetup();
      if (!setup) {
        setWork(null);
        // Move the focus to the first invalid field, which may be out of sight. Wait for the next frame, because the
        // fields are still disabled.
        requestAnimationFrame(() =>
          editor.current?.querySelector<HTMLElement>('[aria-invalid="true"]')?.focus(),
        );
        return;
      }
      const { config, ...more } = setup;
      // Empty for a new brain until the server's answer replaces it.
      let { clientSlug } = config;
      await draft.save(async () => {
        ({ clientSlug } = await server.brainLoad.save.mutate({ ...config, ...more }, longCall));
      });
      // The list of setups and the brain's projects may both have changed. Wait for both before
      // the caller goes on with them.
      await Promise.all([pageCache.brainLoad.list.invalidate(), pageCache.brain.projects.invalidate()]);
      onSaved(clientSlug, runNow);
    } catch (error) {
      // Replaces the messages of the fields. This text isn't one of `loadProblems`, so it stays
      // visible until the next attempt, even if the user edits the form.
      setProblems([errorSentence(error, "Could not save.")]);
      setWork(null);
    }
  };
  // If the user doesn't confirm, nothing happens: the editor stays open and a running estimate
  // goes on.
  const cancel = async () => {
    if (!(await confirmAndDiscard(draft))) return;
    estimating.current?.abort();
    onClose();
  };

  const agent = agents.find(({ id }) => id === form.agentId);
  // Chosen projects that this computer doesn't have. They are added to the options under their
  // slugs, because otherwise the user could neither recognize nor deselect them.
  const strangers = form.projects.filter((slug) => !local.some((project) => project.slug === slug));
  // Whether the select has an option for the stored value. Null fits only an organization without
  // departments. A department that no longer exists, or no choice yet, shows "Pick a department"
  // instead of seeming to be another one.
  const isPlaced =
    form.saveTo === null ? departments?.length === 0 : departments?.some(({ id }) => id === form.saveTo);
  // Before the first failed attempt nothing is checked, so a new form doesn't open full of errors.
  const lacking = problems.length > 0 ? validateLoadProfile(form, agents, departments) : [];
  // Messages that can be checked again while the user types. Others, such as an agent that isn't
  // ready or a failed save, stay until the next attempt.
  const ofFields: readonly string[] = Object.values(loadProblems);
  // Don't show problems that the user has fixed since the last attempt.
  const left = problems.filter((problem) => !ofFields.includes(problem) || lacking.includes(problem));
  // Finds a field's message by its text, so the texts in `loadProblems` must differ from each
  // other. For "sources" and "drive", which share a field, at most one applies: the first needs an
  // empty Drive text, the second a wrong link in it.
  const errorAt = (...fields: (keyof typeof loadProblems)[]) =>
    fields.map((field) => loadProblems[field]).find((problem) => left.includes(problem));
  // The buttons at the bottom are outside the fieldset, because Cancel must work during an
  // estimate. An emptied number field gives NaN as the item cap; it is shown as empty, and the
  // validation rejects it.
  return (
    <div ref={editor}>
      <fieldset disabled={work !== null} className="min-w-0">
        <SettingsSection
          title="Client"
          hint="Pick a client brain that exists, or name a new one. A new brain is created on Save."
        >
          {!profile && brains.length > 0 && (
            <Field label="Client brain">
              <Select value={form.clientSlug} onChange={({ target }) => chooseBrain(target.value)}>
                <option value="">New client brain</option>
                {optionsOf(brains.map(({ slug, name }) => ({ value: slug, label: `${name} (${slug})` })))}
              </Select>
            </Field>
          )}
          <Field label="Client name" error={errorAt("name")}>
            <Input
              value={form.clientName}
              disabled={profile !== null || form.clientSlug !== ""}
              onChange={(event) => change({ clientName: event.target.value })}
            />
          </Field>
        </SettingsSection>
        <SettingsSection title="Projects" hint="Projects whose knowledge seeds the relevance profile.">
          <Field label="Projects" isLabelHidden error={errorAt("projects")}>
            <MultiSelect
              aria-label="Projects"
              placeholder="Filter projects"
              emptyLabel="Pick projects"
              values={form.projects}
              options={[
                ...local.map(({ slug, name }) => ({ value: slug, label: name })),
                ...strangers.map((slug) => ({ value: slug, label: slug })),
              ]}
              onChange={(projects) => chooseProjects(projects)}
            />
          </Field>
        </SettingsSection>
        <SettingsSection title="Sources">
          <Switch
            label="Gemini meeting notes"
            checked={form.geminiEnabled}
            onChange={(geminiEnabled) => change({ geminiEnabled })}
          />
          {form.geminiEnabled && (
            <Field
              label="Limit to Drive folders"
              hint="Paste folder links, one per line. Empty means all notes."
              error={errorAt("gemini")}
            >
              <Textarea
                rows={2}
                value={form.geminiFolders}
                onChange={(event) => change({ geminiFolders: event.target.value })}
              />
            </Field>
          )}
          <Field
            label="Drive folders and files"
            hint="Paste links, one per line."
            error={errorAt("sources", "drive")}
          >
            <Textarea
              rows={2}
              value={form.driveUrls}
              onChange={(event) => change({ driveUrls: event.target.value })}
            />
          </Field>
          <Field
            label="Gmail labels"
            hint={
              labels.isError && "Connect Google in Integrations to pick labels. You can still use a search."
            }
          >
            <MultiSelect
              aria-label="Gmail labels"
              placeholder="Filter labels"
              emptyLabel="Pick labels"
              loading={labels.isLoading}
              values={form.gmailLabelIds}
              options={(labels.data ?? []).map((label) => ({ value: label.id, label: labelName(label) }))}
              onChange={(gmailLabelIds) => change({ gmailLabelIds })}
            />
          </Field>
          <Field label="Gmail search">
            <Input
              placeholder="has:attachment"
              value={form.gmailQuery}
              onChange={(event) => change({ gmailQuery: event.target.value })}
            />
          </Field>
        </SettingsSection>
        <SettingsSection
          title="Client domains or addresses"
          hint="Only items with a participant at one of these domains, or with one of these addresses, are read. Filled from the projects."
        >
          <Field label="Client domains or addresses" isLabelHidden error={errorAt("domains")}>
            <Input
              placeholder="client.example, ann@mail.example"
              value={domainText ?? form.domains.join(", ")}
              onChange={({ target }) => {
                setDomainText(target.value);
                // Parse on each key press, so that the draft is up to date even if the field never
                // loses the focus. Leaving the field then shows the parsed list.
                change({ domains: parseDomainList(target.value) });
              }}
              onBlur={() => setDomainText(null)}
            />
          </Field>
        </SettingsSection>
        <SettingsSection title="Model">
          <Field label="Agent" error={agent && !agent.ready ? agent.reason : undefined}>
            <Select
              value={form.agentId}
              onChange={({ target }) =>
                change({ agentId: target.value === "cursor" ? "cursor" : "claude", model: "" })
              }
            >
              {agents.map(({ id, label, ready, reason }) => (
                <option key={id} value={id} disabled={!ready}>
                  {ready ? label : `${label} (${reason || "not available"})`}
                </option>
              ))}
            </Select>
          </Field>
          <Field label="Model">
            {form.agentId === "claude" ? (
              <SearchableSelect
                value={form.model || null}
                options={selectableModels.flatMap(({ value, label }) => (value ? [{ value, label }] : []))}
                placeholder="CLI default"
                emptyLabel="No models"
                onChange={(model) => change({ model: model ?? "" })}
              />
            ) : (
              <Input
                placeholder="auto"
                value={form.model}
                onChange={(event) => change({ model: event.target.value })}
              />
            )}
          </Field>
        </SettingsSection>
        <SettingsSection title="Save to" hint="Entries are written to this department.">
          {departments === null ? (
            <p className="text-blocked">Could not read your departments from the brain. Try again.</p>
          ) : (
            <Field label="Department" error={errorAt("department")}>
              <Select
                value={isPlaced ? (form.saveTo ?? ORGANIZATION) : ""}
                onChange={({ target }) =>
                  change({ saveTo: target.value === ORGANIZATION ? null : target.value })
                }
              >
                {!isPlaced && (
                  <option value="" disabled>
                    Pick a department
                  </option>
                )}
                {departments.length === 0 ? (
                  <option value={ORGANIZATION}>Organization-wide (everyone)</option>
                ) : (
                  optionsOf(departments.map(({ id, name }) => ({ value: id, label: name })))
                )}
              </Select>
            </Field>
          )}
        </SettingsSection>
        <SettingsSection title="Range and schedule">
          <div className="flex flex-wrap gap-4">
            <Field label="Start from">
              {/* If the field is emptied, it gets its previous date back, because a run needs a start. */}
              <DateInput
                value={form.backfillFrom}
                onChange={(date) => date && change({ backfillFrom: date })}
              />
            </Field>
            <Field label="Schedule">
              <Select
                value={form.schedule}
                onChange={({ target: { value } }) =>
                  change({ schedule: value === "manual" || value === "weekly" ? value : "daily" })
                }
              >
                <option value="manual">Manual</option>
                <option value="daily">Daily, after 06:00</option>
                <option value="weekly">Weekly</option>
              </Select>
            </Field>
            <Field label="Items per run" hint="From 1 to 1000." error={errorAt("itemCap")}>
              <Input
                type="number"
                min={1}
                max={1000}
                value={Number.isNaN(form.itemCap) ? "" : form.itemCap}
                onChange={(event) => change({ itemCap: event.target.valueAsNumber })}
              />
            </Field>
          </div>
        </SettingsSection>
        <SettingsSection
          title="Estimate"
          hint="Counts what the next run would read. No model is called and nothing is saved."
        >
          <Button type="button" size="sm" className="self-start" onClick={() => void runEstimate()}>
            {work === "estimate" ? "Counting…" : "Estimate"}
          </Button>
          {estimate && <EstimateLine estimate={estimate} />}
        </SettingsSection>
      </fieldset>
      {left.length > 0 && (
        <ul role="alert" className="mt-5 flex flex-col gap-1 text-blocked">
          {left.map((problem) => (
            <li key={problem}>{problem}</li>
          ))}
        </ul>
      )}
      <div className="mt-5 flex flex-wrap items-center gap-2">
        <Button type="button" variant="primary" disabled={work !== null} onClick={() => void save(false)}>
          {work === "save" ? "Saving…" : "Save"}
        </Button>
        <Button type="button" disabled={work !== null} onClick={() => void save(true)}>
          Save and run
        </Button>
        <Button
          type="button"
          variant="ghost"
          data-way-back
          disabled={work === "save"}
          onClick={() => void cancel()}
        >
          Cancel
        </Button>
        <UnsavedMark draft={draft} />
      </div>
    </div>
  );
}
