import { DocKeywordsEditor } from "../../kit/forms/doc-keywords-editor.js";
import { server } from "../../kit/rpc.js";
import type { ProjectGroupProps } from "./groups.js";
import { useProjectChange } from "./project-changes.js";

export default function DocKeywords({ project }: ProjectGroupProps) {
  const change = useProjectChange(project);
  return (
    <DocKeywordsEditor
      label="Keywords"
      keywords={project.context7Keywords ?? []}
      onSave={(context7Keywords, began) => change({ context7Keywords, began: { context7Keywords: began } })}
      onSuggest={() => server.project.suggestDocKeywords.query({ slug: project.id })}
    />
  );
}
