/*
 * Renders templates as rows with their name, group, prompt and buttons, for either scope. It keeps
 * no state: the parent supplies the templates and the id being deleted, and gets clicks back
 * through the callbacks.
 */
import type { TaskTemplate } from "../../../common/task-template.js";
import { Badge } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";

interface TemplateListProps {
  templates: readonly TaskTemplate[];
  /** Whether the templates belong to the user or the team. */
  scope: "personal" | "team";
  isReadOnly?: boolean;
  /**
   * Called for "View" as well as "Edit", with the whole template. The parent decides whether the
   * dialog that it opens is read-only.
   */
  onEdit: (template: TaskTemplate) => void;
  /**
   * Without this callback, rows have no Delete button. A read-only list has none even if the
   * callback is given.
   */
  onDelete?: (id: string) => void;
  /** The id of the template that is being deleted. */
  deletingId?: string | null;
}

export function TemplateList(props: TemplateListProps) {
  const { templates, scope, isReadOnly = false, onEdit, onDelete, deletingId } = props;
  // The scope becomes part of the sentence, as in "No team templates yet."
  if (templates.length === 0) return <p className="text-muted">{`No ${scope} templates yet.`}</p>;
  return (
    <ul className="divide-y divide-hairline rounded-card border border-hairline">
      {templates.map((template) => {
        const { id, name, group, prompt } = template;
        // The buttons read the same in each row, so their `aria-label` adds the template's name.
        // While a template is being deleted, just its own Delete button is disabled.
        return (
          <li key={id} className="flex items-center gap-3 px-3 py-2">
            <div className="min-w-0 flex-1">
              <p className="flex min-w-0 items-center gap-2">
                <span className="truncate font-medium" title={name}>
                  {name}
                </span>
                {group && (
                  <Badge title={group} className="max-w-40 shrink">
                    <span className="truncate">{group}</span>
                  </Badge>
                )}
              </p>
              <p className="truncate text-label text-muted">{prompt}</p>
            </div>
            <Button
              type="button"
              size="sm"
              aria-label={`${isReadOnly ? "View" : "Edit"} ${name}`}
              onClick={() => onEdit(template)}
            >
              {isReadOnly ? "View" : "Edit"}
            </Button>
            {!isReadOnly && onDelete && (
              <Button
                type="button"
                size="sm"
                variant="ghost"
                aria-label={`Delete ${name}`}
                disabled={id === deletingId}
                onClick={() => onDelete(id)}
              >
                {id === deletingId ? "Deleting…" : "Delete"}
              </Button>
            )}
          </li>
        );
      })}
    </ul>
  );
}
