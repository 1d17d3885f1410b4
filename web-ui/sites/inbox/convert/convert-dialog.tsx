/*
 * Joins three sources into the form for a new card: the user's kept edits, the task that an agent
 * reads from the mails, and the defaults of the project and the machine. Opening the dialog starts
 * the reading, and its answer reaches the form through the initial values, beneath whatever the
 * user has typed. Submitting creates the card first, then starts its agent in the background and
 * closes the dialog. Edits and readings live outside the component, so they survive closing it.
 */
import { skipToken } from "@tanstack/react-query";
import { useEffect, useEffectEvent, useState } from "react";
import type { InboxThread } from "../../../../common/mail/inbox.js";
import { Button } from "../../../kit/button.js";
import { UnsavedMark } from "../../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../../kit/forms/use-draft.js";
import { Spinner } from "../../../kit/loading.js";
import { Modal } from "../../../kit/modal.js";
import { rpc } from "../../../kit/rpc.js";
import { useIsShown } from "../../../kit/use-is-shown.js";
import { BROWSE_ONLY, isBrowseOnly } from "../../../shell/cards/browse-only.js";
import { RepoPicker } from "../../../shell/cards/repo-picker.js";
import { usualBase } from "../../../shell/cards/usual-base.js";
import { useKeptState } from "../../../shell/kept-state.js";
import { conversionOf, initialForm, type NextStep, settingsOf } from "./convert-form.js";
import {
  convertDrafts,
  convertThread,
  finishConversion,
  readingOf,
  readTaskAgain,
  readTaskAtFirst,
} from "./convert-thread.js";
import { DesignField } from "./design-field.js";
import { ProjectChoice } from "./project-choice.js";
import { TaskField } from "./task-field.js";
import { TaskSettings } from "./task-settings.js";

/**
 * For one minute, opening the dialog again uses the cached config and branches instead of asking
 * the server.
 */
const FRESH_MS = 60_000;

/**
 * The order here is the order of the buttons. `button` is the label that the submit button takes
 * once the step is chosen.
 */
const steps: readonly { value: NextStep; label: string; hint: string; button: string }[] = [
  {
    value: "start",
    label: "Start the task",
    hint: "Creates the card and puts Claude on it now.",
    button: "Create and start",
  },
  {
    value: "reply-then-start",
    label: "Reply, then start",
    hint: "Opens a reply draft for you to write and save, and starts the task behind it. Never sends.",
    button: "Reply and start",
  },
  {
    value: "create",
    label: "Just create the card",
    hint: "Leaves it in the backlog for later.",
    button: "Create task",
  },
];

interface ConvertDialogProps {
  thread: InboxThread;
  onClose: () => void;
  /**
   * Called after the dialog has closed, and only for "reply-then-start".
   */
  onReply: () => void;
  onOpenCard?: ((slug: string, cardId: string) => void) | undefined;
}

/** Lets the user create a card from a mail thread. */
export function ConvertDialog({ thread, onClose, onReply, onOpenCard }: ConvertDialogProps) {
  // Belongs to the thread and its newest mail, so a new mail brings an empty reading.
  const reading = useKeptState(readingOf(thread), (now) => now);
  // The draft is kept by thread id alone, so typed text outlasts a new mail. The initial form is
  // computed anew on each render, which is how a finished reading gets into the fields.
  const draft = useDraft(convertDrafts, thread.threadId, initialForm(thread, reading));
  const { value: form, change } = draft;
  const [isBusy, setBusy] = useState(false);
  const isShown = useIsShown();
  // The effect event lets the effect below run once on mount without listing the thread as a
  // dependency.
  const begin = useEffectEvent(() => void readTaskAtFirst(thread));
  useEffect(() => begin(), []);

  // While the user creates a new project, don't use the repositories and branches of the one that was chosen before.
  const slug = form.newProject ? null : form.project;
  const projects = rpc.project.list.useQuery();
  // Undefined while the projects load or when none is chosen, so the code below reads it with
  // `?.`.
  const project = projects.data?.find(({ id }) => id === slug);
  const startObstacle = isBrowseOnly(project) ? BROWSE_ONLY : null;
  // A browse-only project can't start an agent, so the step is forced to "create". `form.next`
  // itself isn't overwritten and applies again with a project that allows starting.
  const next = startObstacle ? "create" : form.next;
  const config = rpc.config.get.useQuery(undefined, { staleTime: FRESH_MS }).data;
  // Without a project there is nothing to ask for, and `skipToken` holds the request back.
  const branches = rpc.project.branches.useQuery(slug ? { slug } : skipToken, { staleTime: FRESH_MS }).data;
  // The same object is shown in the settings and sent with the request, so the card gets what the
  // user saw.
  const settings = settingsOf(form, project?.cardDefaults, config?.cardDefaults);
  // A branch that the user picked wins. Otherwise, and while a new project is being created, the
  // usual base applies.
  const branch = (slug && form.branch) || usualBase(project?.cardDefaults, config?.cardDefaults, branches);

  // Names the first thing that is missing, in the order in which the user fills the form.
  const obstacle = form.newProject
    ? "Create the project first, or pick an existing one."
    : !slug
      ? "Pick a project first."
      : !next
        ? "Pick what happens next."
        : null;
  const convert = async () => {
    if (!next) return;
    setBusy(true);
    // Null means that creating failed. The error was shown as a toast and the draft kept, so the
    // dialog stays open for another try.
    const card = await convertThread(conversionOf(thread, form, settings, branch));
    if (card) {
      // Not awaited, because starting an agent shouldn't hold the dialog open. It reports its
      // outcome in toasts.
      void finishConversion(card, next);
      // If the user has gone to another screen in the meantime, leave them there.
      if (isShown()) {
        // Closes before the reply or the card opens, so that this dialog isn't left on top of it.
        onClose();
        if (next === "reply-then-start") onReply();
        else onOpenCard?.(card.slug, card.cardId);
      }
    }
    // Reached after a failure too, because `convertThread` catches its errors. This makes the
    // buttons usable again.
    setBusy(false);
  };
  return (
    <Modal
      open
      title="Convert email to task"
      isBusy={isBusy}
      onClose={onClose}
      footer={
        <>
          <span className="mr-auto flex items-center gap-2">
            <UnsavedMark draft={draft} />
          </span>
          <Button type="button" variant="ghost" disabled={isBusy} onClick={onClose}>
            Cancel
          </Button>
          <Button
            type="button"
            variant="primary"
            disabled={isBusy}
            obstacle={isBusy ? null : obstacle}
            onClick={() => void convert()}
          >
            {isBusy && <Spinner />}
            {steps.find(({ value }) => value === next)?.button ?? "Pick what happens next"}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-5">
        <ProjectChoice form={form} change={change} awaitChange={draft.awaitAnswer} projects={projects} />
        {project?.name === DESIGNS_PROJECT && (
          <DesignField value={form.design} onChange={(design) => change({ design })} />
        )}
        {slug && (
          <RepoPicker
            slug={slug}
            value={form.repos}
            prompt={form.task}
            onChange={(repos) => change({ repos })}
          />
        )}
        <TaskField
          form={form}
          reading={reading}
          change={(part) => {
            // Once the user has written a task, a failed reading no longer matters. Emptying the
            // field doesn't clear the error.
            if (part.task) readingOf(thread).change({ error: null });
            change(part);
          }}
          onReadAgain={() => void readTaskAgain(thread)}
        />
        <TaskSettings
          form={form}
          change={change}
          settings={settings}
          branch={branch}
          branches={branches?.branches}
        />
        <fieldset className="flex flex-col gap-1.5">
          <legend className="mb-1.5 text-label font-medium text-muted">Then</legend>
          {steps.map(({ value, label, hint }) => (
            <Button
              key={value}
              type="button"
              aria-pressed={next === value}
              obstacle={value === "create" ? null : startObstacle}
              onClick={() => change({ next: value })}
              className="flex-col items-start! gap-0! py-2 text-left"
            >
              {label}
              <span className="text-label font-normal text-muted">{hint}</span>
            </Button>
          ))}
        </fieldset>
      </div>
    </Modal>
  );
}

/** The only project whose cards can start from a design. */
const DESIGNS_PROJECT = "Vediza DAV";
