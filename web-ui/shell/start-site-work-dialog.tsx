import { useId, useState } from "react";
import { Button } from "../kit/button.js";
import { errorSentence } from "../kit/error-sentence.js";
import { Failure } from "../kit/failure.js";
import { Field } from "../kit/field.js";
import { DraftKind } from "../kit/forms/drafts.js";
import { UnsavedMark } from "../kit/forms/unsaved-mark.js";
import { useDraft } from "../kit/forms/use-draft.js";
import { Input } from "../kit/input.js";
import { Modal } from "../kit/modal.js";
import { rpc } from "../kit/rpc.js";
import { showToast } from "../kit/toast-store.js";
import { useAction } from "../kit/use-action.js";

export interface StartSiteWorkDialogProps {
  slug: string;
  projectName: string;
  open: boolean;
  onClose: () => void;
}

const TITLE = "Start working on this site";
const EXAMPLE_SITE = "https://www.example.com";

interface SiteWork {
  folder: string;
  siteUrl: string;
  loginUrl: string;
}

/** What the user has typed in this dialog, by project. */
const drafts = new DraftKind<SiteWork>("site-work", { startsSomething: true });

/** Gives a project without code a folder, so that agents can work on the site through its own admin pages. */
export function StartSiteWorkDialog({ slug, projectName, open, onClose }: StartSiteWorkDialogProps) {
  const [failure, setFailure] = useState<string | null>(null);
  const cache = rpc.useUtils();
  const start = useAction(rpc.project.startSiteWork, {
    onDone: () => {
      drafts.entryOf(slug).discard();
      void cache.project.get.invalidate();
      void cache.project.list.invalidate();
      showToast("Working folder ready. You can start tasks now.", "success");
    },
    onFailed: (error) => setFailure(errorSentence(error)),
  });

  const draft = useDraft(drafts, slug, { ...useProposals(slug, open), loginUrl: "" });
  const { folder, siteUrl, loginUrl } = draft.value;
  const input = { slug, folder: folder.trim(), siteUrl: siteUrl.trim(), loginUrl: loginUrl.trim() };
  const formId = useId();
  const isComplete = input.folder !== "" && input.siteUrl !== "" && input.loginUrl !== "";
  return (
    <Modal
      open={open}
      title={TITLE}
      onClose={onClose}
      footer={
        <>
          <UnsavedMark draft={draft} />
          <Button type="button" variant="ghost" size="sm" onClick={onClose}>
            Cancel
          </Button>
          <Button
            type="submit"
            form={formId}
            variant="primary"
            size="sm"
            disabled={!isComplete || start.isBusy}
          >
            {TITLE}
          </Button>
        </>
      }
    >
      <form
        id={formId}
        onSubmit={(event) => {
          event.preventDefault();
          setFailure(null);
          start.run(input, onClose);
        }}
        className="flex flex-col gap-4"
      >
        <p className="text-muted">
          {`${projectName} gets a folder on this computer, so its tasks can start. Each task opens the site's login page and waits for you to sign in before it changes anything.`}
        </p>
        <p className="text-warn">
          Use this only for a site with no code repository. For a codebase, join the project with its folder
          under + Project.
        </p>
        <Field label="Folder" hint="A new or empty folder.">
          <Input value={folder} onChange={(event) => draft.change({ folder: event.target.value })} />
        </Field>
        <Field label="Site URL">
          <Input
            value={siteUrl}
            placeholder={EXAMPLE_SITE}
            onChange={(event) => draft.change({ siteUrl: event.target.value })}
          />
        </Field>
        <Field label="Login page" hint="You sign in here when a task starts. Passwords are never saved.">
          <Input
            value={loginUrl}
            placeholder={`${EXAMPLE_SITE}/wp-admin`}
            onChange={(event) => draft.change({ loginUrl: event.target.value })}
          />
        </Field>
        <Failure>{failure}</Failure>
      </form>
    </Modal>
  );
}

/** Returns the folder and the site's address to propose. Each is empty until it is known. */
function useProposals(slug: string, isOpen: boolean): { folder: string; siteUrl: string } {
  const sites = rpc.reviewSites.list.useQuery(undefined, { enabled: isOpen, retry: false });
  const site = sites.data?.sites.find(({ project_slug }) => project_slug === slug);
  return { folder: useProposedFolder(slug, isOpen), siteUrl: site?.start_url ?? "" };
}

/** Returns the folder to propose for a project. Empty until it is known. */
export function useProposedFolder(slug: string, isNeeded = true): string {
  const config = rpc.config.get.useQuery();
  const startPath = config.data?.projectBrowseStartPath?.trim();
  const home = rpc.project.browse.useQuery({}, { enabled: isNeeded && config.isFetched && !startPath });
  const base = startPath || home.data?.current;
  return base ? `${base.replace(/[/\\]+$/, "")}/${slug}` : "";
}
