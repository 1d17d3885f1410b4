/*
 * Lets the user pick the GitHub repository or GitLab project that issues are pulled from, and
 * saves the choice at once. A pick in the picker runs the save, which then refreshes the cached
 * project and issue list before it tells the parent.
 */
import { Button } from "../../kit/button.js";
import { Spinner } from "../../kit/loading.js";
import { rpc } from "../../kit/rpc.js";
import { useAction } from "../../kit/use-action.js";
import { TaskSourceRepoPicker } from "../../shell/cards/task-source-repo-picker.js";

interface IssueSourceProps {
  slug: string;
  provider: "github" | "gitlab";
  /** Called once the new source is saved and its issues have been read. */
  onSaved: () => void;
  /** Only given if there is an earlier source to go back to. */
  onCancel?: () => void;
}

/** Selects the repository whose issues are offered. */
export function IssueSource({ slug, provider, onSaved, onCancel }: IssueSourceProps) {
  const cache = rpc.useUtils();
  // Undefined until the project has loaded, so the picker may first be drawn without a current
  // repository.
  const project = rpc.project.get.useQuery({ slug }).data;
  const save = useAction(rpc.integrations.setTaskSources, {
    failureText: "Couldn't save the source",
    onDone: async () => {
      // The project holds the repository shown as current, and the listing depends on it. Waiting
      // for both keeps the parent from moving on with the issues of the previous source.
      await Promise.all([
        cache.project.get.invalidate(),
        cache.integrations.listIssues.invalidate({ slug, provider }),
      ]);
      onSaved();
    },
  });
  const isGithub = provider === "github";
  // The line about saving replaces the picker and the cancel button, so no second choice can be
  // made meanwhile.
  if (save.isBusy) {
    return (
      <p className="flex items-center gap-2 text-muted">
        <Spinner /> Saving…
      </p>
    );
  }
  return (
    <div className="flex flex-col items-start gap-2">
      <div className="w-full">
        <TaskSourceRepoPicker
          slug={slug}
          provider={provider}
          current={isGithub ? project?.githubRepo : project?.gitlabProject}
          label="Pull issues from"
          onSet={(repo) => save.run({ slug, ...(isGithub ? { githubRepo: repo } : { gitlabProject: repo }) })}
        />
      </div>
      {onCancel && (
        <Button type="button" variant="ghost" size="sm" onClick={onCancel}>
          Cancel
        </Button>
      )}
    </div>
  );
}
