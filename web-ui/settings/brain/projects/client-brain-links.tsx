/*
 * Links projects to client brains: one at a time with a picker, all suggestions at once, or to a
 * new brain made in a dialog. `useClientLinks` sends the requests for the first two, and the
 * dialog sends its own. Each way ends with `refreshLinks`, because the links on the screen come
 * from the loaded projects and no local copy is kept. A failed link is reported with a toast,
 * while the dialog stays open and shows its error inside, so the typed name isn't lost.
 */
import { useState } from "react";
import { Button } from "../../../kit/button.js";
import { counted } from "../../../kit/counted.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { Failure } from "../../../kit/failure.js";
import { Field } from "../../../kit/field.js";
import { Input } from "../../../kit/input.js";
import { Modal } from "../../../kit/modal.js";
import { longCall, type RpcOutputs, server } from "../../../kit/rpc.js";
import { SearchableSelect } from "../../../kit/searchable-select.js";
import { showToast } from "../../../kit/toast-store.js";
import { pageCache } from "../../../shell/page-cache.js";

type Overview = RpcOutputs["brain"]["projects"];
export type BrainProjectRow = Overview["projects"][number];
export type ClientBrainRow = NonNullable<Overview["clientBrains"]>[number];

/** Reloads the two lists that show which client a project belongs to. */
export async function refreshLinks(): Promise<void> {
  await Promise.all([pageCache.brain.projects.invalidate(), pageCache.brainLoad.list.invalidate()]);
}

/**
 * `isBusy` stays true until the lists have been reloaded, so that nobody picks from an outdated
 * state. A failed link request shows a toast and doesn't reject the promise.
 */
export interface ClientLinks {
  isBusy: boolean;
  /**
   * `brain` is the slug of a client brain, or null for no client.
   */
  link(project: string, brain: string | null): Promise<void>;
  /**
   * Links each project to the suggested client. Sends only a few requests at a time, because the cloud needs a while
   * for each.
   */
  acceptAll(projects: readonly BrainProjectRow[]): Promise<void>;
}

const LINKED_AT_ONCE = 4;

export function useClientLinks(): ClientLinks {
  const [isBusy, setBusy] = useState(false);
  // Returns false instead of throwing, so that one failed project doesn't end the loop in
  // `acceptAll`.
  const setBrain = async (project: string, brain: string | null): Promise<boolean> => {
    try {
      await server.brain.setClientBrain.mutate({ project, brain }, longCall);
      return true;
    } catch (error) {
      showToast(errorSentence(error), "error");
      return false;
    }
  };
  return {
    isBusy,
    async link(project, brain) {
      setBusy(true);
      await setBrain(project, brain);
      await refreshLinks();
      setBusy(false);
    },
    async acceptAll(projects) {
      setBusy(true);
      // A copy, because the loops below empty it and the caller's list must stay whole.
      const waiting = [...projects];
      let failed = 0;
      // Several of these loops take from the same queue. There is no await between looking at the
      // queue and taking from it, so no project is sent twice.
      const work = async () => {
        for (let next = waiting.shift(); next; next = waiting.shift())
          if (!(await setBrain(next.slug, next.suggested))) failed += 1;
      };
      // With 6 projects, four requests start at once, and each of the other two starts when a
      // running one ends. With 2 projects, two of the loops find the queue empty and end at once.
      await Promise.all(Array.from({ length: LINKED_AT_ONCE }, work));
      await refreshLinks();
      if (failed > 0) showToast(`${failed} could not be linked.`, "error");
      setBusy(false);
    },
  };
}

/**
 * Option values for the two choices that aren't a client brain. They must differ from every slug,
 * since `onChange` tells the choices apart by value alone.
 */
const NONE = "__none__";
const NEW = "__new__";

interface ClientBrainPickerProps {
  project: BrainProjectRow;
  clientBrains: readonly ClientBrainRow[];
  disabled: boolean;
  onPick: (brain: string | null) => void;
  onNew: () => void;
}

/**
 * The selected value comes from the project and not from local state, so a new choice shows up
 * once the projects are reloaded. A new client brain is offered only if the project has active
 * entries.
 */
export function ClientBrainPicker({
  project,
  clientBrains,
  disabled,
  onPick,
  onNew,
}: ClientBrainPickerProps) {
  return (
    <SearchableSelect
      aria-label={`Client brain for ${project.name}`}
      className="w-48!"
      value={project.clientBrain ?? NONE}
      options={[
        { value: NONE, label: "None" },
        ...clientBrains.map(({ slug, name }) => ({ value: slug, label: name })),
        ...(project.active > 0 ? [{ value: NEW, label: "+ New client brain" }] : []),
      ]}
      placeholder="None"
      emptyLabel="No client brains"
      clearable={false}
      disabled={disabled}
      onChange={(value) => {
        // Choosing a new brain links nothing yet, it only opens the dialog. An empty value counts
        // as None.
        if (value === NEW) onNew();
        else onPick(!value || value === NONE ? null : value);
      }}
    />
  );
}

/**
 * Falls back to the slug if the list doesn't hold that brain, and to an empty text for null. With
 * an empty list, "acme" gives "acme".
 */
export const brainName = (clientBrains: readonly ClientBrainRow[], slug: string | null) =>
  clientBrains.find((brain) => brain.slug === slug)?.name ?? slug ?? "";

interface ClientBrainSuggestionsProps {
  projects: readonly BrainProjectRow[];
  clientBrains: readonly ClientBrainRow[];
  links: ClientLinks;
}

export function ClientBrainSuggestions({ projects, clientBrains, links }: ClientBrainSuggestionsProps) {
  // Projects that already have a client are left out, so accepting all suggestions can't replace a
  // link.
  const suggested = projects.filter((project) => project.suggested && !project.clientBrain);
  if (suggested.length === 0) return null;
  const list = suggested
    .map(({ name, suggested: brain }) => `${name} (${brainName(clientBrains, brain)})`)
    .join(", ");
  const verb = suggested.length === 1 ? "looks like it belongs" : "look like they belong";
  return (
    <div className="flex flex-wrap items-center gap-3 rounded-card border border-review/40 bg-review/8 px-3.5 py-2.5">
      <p className="line-clamp-3 min-w-0 flex-1 basis-72 wrap-anywhere" title={list}>
        {`${counted(suggested.length, "project")} ${verb} to a client brain: ${list}.`}
      </p>
      <Button type="button" size="sm" disabled={links.isBusy} onClick={() => void links.acceptAll(suggested)}>
        Accept all
      </Button>
    </div>
  );
}

interface NewClientBrainDialogProps {
  project: BrainProjectRow;
  onClose: () => void;
  onCreated: () => void;
}

export function NewClientBrainDialog({ project, onClose, onCreated }: NewClientBrainDialogProps) {
  const [name, setName] = useState(project.name);
  const [isBusy, setBusy] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  const create = async () => {
    // The Enter key submits the form without the Create button, so its conditions are checked here
    // again.
    if (!name.trim() || isBusy) return;
    setBusy(true);
    setFailure(null);
    try {
      await server.brain.createClientBrain.mutate({ project: project.slug, name }, longCall);
      await refreshLinks();
      // The busy flag stays set, because the caller closes the dialog here.
      onCreated();
    } catch (error) {
      // A request can fail after the cloud has done its work, for example if the connection
      // breaks. So the lists are reloaded here as well.
      await refreshLinks();
      setFailure(errorSentence(error));
      setBusy(false);
    }
  };
  return (
    <Modal
      open
      size="sm"
      title="New client brain"
      isBusy={isBusy}
      onClose={onClose}
      footer={
        <>
          <Button type="button" variant="ghost" disabled={isBusy} onClick={onClose}>
            Cancel
          </Button>
          <Button
            type="button"
            variant="primary"
            disabled={isBusy || !name.trim()}
            onClick={() => void create()}
          >
            Create and link
          </Button>
        </>
      }
    >
      <form
        className="flex flex-col gap-3"
        onSubmit={(event) => {
          // Without this, the browser would submit the form itself and reload the page.
          event.preventDefault();
          void create();
        }}
      >
        <Field label="Client name">
          <Input autoFocus value={name} onChange={(event) => setName(event.target.value)} />
        </Field>
        <p className="text-muted">
          {`The client brain starts empty and ${project.name} is linked to it. Entries stay in the project (${project.active.toLocaleString()}). Scan for client facts to pick the ones to move.`}
        </p>
        <Failure>{failure}</Failure>
      </form>
    </Modal>
  );
}
