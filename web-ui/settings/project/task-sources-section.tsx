/*
 * Offers one repository picker for each of the two integrations that is switched on, and saves a
 * pick straight away. Both pickers share one action, but each sends only its own field, so setting
 * the GitHub repository leaves the GitLab project out of the request.
 */
import { isIntegrationEnabled } from "../../../common/integrations.js";
import { rpc } from "../../kit/rpc.js";
import { useAction } from "../../kit/use-action.js";
import { TaskSourceRepoPicker } from "../../shell/cards/task-source-repo-picker.js";
import { AccentGroup } from "../dialog/settings-section.js";
import type { ProjectGroupProps } from "./groups.js";

/**
 * Lets the user choose the repositories that the board's issues come from. Shows nothing if neither GitHub nor GitLab
 * is switched on.
 */
export function TaskSourcesSection({ project, slug }: ProjectGroupProps & { slug: string }) {
  const cache = rpc.useUtils();
  const { data: config } = rpc.config.get.useQuery();
  // Invalidates the cached project after a save, so that queries for it fetch the repository just
  // chosen.
  const set = useAction(rpc.integrations.setTaskSources, { onDone: () => cache.project.get.invalidate() });
  // While the configuration is loading, both flags are undefined, so the section renders nothing
  // instead of showing pickers that might vanish again.
  const hasGithub = config && isIntegrationEnabled(config, "github");
  const hasGitlab = config && isIntegrationEnabled(config, "gitlab");
  if (!hasGithub && !hasGitlab) return null;
  return (
    <AccentGroup label="Task sources">
      <div className="flex flex-col gap-3">
        <p className="text-muted">Where this board browses issues from when you link an existing task.</p>
        {hasGithub && (
          <TaskSourceRepoPicker
            slug={slug}
            provider="github"
            current={project.githubRepo}
            onSet={(githubRepo) => set.run({ slug, githubRepo })}
          />
        )}
        {hasGitlab && (
          <TaskSourceRepoPicker
            slug={slug}
            provider="gitlab"
            current={project.gitlabProject}
            onSet={(gitlabProject) => set.run({ slug, gitlabProject })}
          />
        )}
      </div>
    </AccentGroup>
  );
}
