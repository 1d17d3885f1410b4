/*
 * Edits a project's documentation keywords: the stored list, or an empty one if none is stored,
 * goes into the editor, edits are saved through the project change hook, and suggestions are
 * queried from the server on request.
 */
import { DocKeywordsEditor } from "../../kit/forms/doc-keywords-editor.js";
import { server } from "../../kit/rpc.js";
import { projectKeywords } from "../../shell/saved-settings.js";
import type { ProjectGroupProps } from "./groups.js";
import { useProjectChange } from "./project-changes.js";

export default function DocKeywords({ project }: ProjectGroupProps) {
  const change = useProjectChange(project);
  return (
    <DocKeywordsEditor
      label="Keywords"
      keywords={project.context7Keywords ?? []}
      {...projectKeywords(project.id, change)}
      onSuggest={() => server.project.suggestDocKeywords.query({ slug: project.id })}
    />
  );
}
